import { useId, type ReactNode } from 'react'

/** A label, and the control with the id that it gets. */
export function FormRow({ label, children }: { label: string; children: (id: string) => ReactNode }) {
  const id = useId()
  return (
    <div className="tq-formrow">
      <label className="tq-formrow__name" htmlFor={id}>
        {label}
      </label>
      {children(id)}
    </div>
  )
}
