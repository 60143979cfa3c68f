// What stands above a pane's content: the choice of what it shows, and the button that hides it.

import { IconButton } from '../parts/IconButton.tsx'

export function PaneSwitch<Value extends string>({
  label,
  value,
  options,
  onChange,
}: {
  label: string
  value: Value
  options: [Value, string][]
  onChange: (value: Value) => void
}) {
  return (
    <div className="tq-switch" role="radiogroup" aria-label={label}>
      {options.map(([option, text]) => (
        <button
          key={option}
          className={`tq-rptab${option === value ? ' tq-rptab--on' : ''}`}
          role="radio"
          aria-checked={option === value}
          onClick={() => onChange(option)}
        >
          {text}
        </button>
      ))}
    </div>
  )
}

export const HideButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <IconButton icon="close" label={label} className="tq-btn--quiet tq-btn--small" onClick={onClick} />
)
