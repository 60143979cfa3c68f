// A part of the window whose code is loaded when it first shows, or when it is made ready ahead of that.

import { useEffect, useState, type ComponentType } from 'react'
import { flushSync } from 'react-dom'
import { changing } from '../state/changing.ts'

/** As React's own, but the part is there as soon as its code is: that one keeps the user waiting for 0.3 s. */
export function lazy<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let Loaded: ComponentType<Props> | undefined
  const getReady = async () => {
    Loaded ??= await load()
  }
  function Lazy(props: Props) {
    const [, setReady] = useState(false)
    useEffect(() => {
      if (Loaded) return
      // What is typed at once is meant for it.
      changing(async () => {
        await getReady()
        flushSync(() => setReady(true))
      }).catch((error: unknown) =>
        // An update has taken the file away: the boundary around the part says so.
        setReady(() => {
          throw error
        }),
      )
    }, [])
    return Loaded && <Loaded {...props} />
  }
  return Object.assign(Lazy, { getReady })
}
