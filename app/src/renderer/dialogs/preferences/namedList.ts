// Lists of the settings whose members the user names: export templates, forks of a panel, entry types. A name is unique
// in its list, but it changes, and so do lists: each change here is made to the member as it is by then.

import { useState } from 'react'
import type { Settings } from '#core/shared/settings.ts'
import type { SectionProps } from '../Preferences.tsx'

interface Named {
  name: string
}

/** How the settings hold a list. */
export interface ListPlace<Member extends Named> {
  read: (settings: Settings) => readonly Member[]
  /** The changed member was called `from`, if it was there before, and is called `to`, if it still is. */
  write: (list: Member[], settings: Settings, from?: string, to?: string) => Partial<Settings>
}

let lastId = 0

export function useNamedList<Member extends Named>(
  { settings, save }: SectionProps,
  { read, write }: ListPlace<Member>,
) {
  /** A member that gets another name keeps its id: its row stays, with the focus in it. */
  const [ids] = useState(() => new Map<string, number>())
  const renew = (name: string) => ids.set(name, ++lastId).get(name)!
  const idOf = (name: string) => ids.get(name) ?? renew(name)

  const taken = new Set<number>()
  const rows = read(settings).map(member => {
    let id = idOf(member.name)
    if (taken.has(id)) id = renew(member.name) // another member had this name before
    taken.add(id)
    return { id, member }
  })

  /** Puts what `change` makes of the member into its place, or takes it away; never two of one name. */
  const replace = (id: number, change: (member: Member) => Member | undefined) =>
    save(now => {
      const list = read(now)
      const old = list.find(({ name }) => idOf(name) === id)
      const next = old && change(old)
      if (!old || list.some(other => other !== old && other.name === next?.name)) return undefined
      if (next) ids.set(next.name, id)
      return write(
        list.flatMap(member => (member === old ? (next ?? []) : member)),
        now,
        old.name,
        next?.name,
      )
    })

  return {
    rows,
    /** Adds what `make` answers, if anything, at the end. */
    add: (make: (list: readonly Member[]) => Member | undefined) =>
      save(now => {
        const list = read(now)
        const member = make(list)
        return member && write([...list, member], now, undefined, member.name)
      }),
    change: (id: number, patch: Partial<Member>) => replace(id, member => ({ ...member, ...patch })),
    remove: (id: number) => replace(id, () => undefined),
  }
}
