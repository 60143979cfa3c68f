import { useEffect, useRef, useState } from 'react'

/** Whether files are held over an area. Each element in it reports the pointer's coming and going, so they are counted. */
export function useHeldOver() {
  const depth = useRef(0)
  const [over, setOver] = useState(false)
  const end = () => {
    depth.current = 0
    setOver(false)
  }
  // Some programs never say that the drag has ended. During one the pointer doesn't move, as far as the page is told.
  useEffect(() => {
    if (!over) return
    addEventListener('pointermove', end)
    return () => removeEventListener('pointermove', end)
  }, [over])
  return {
    over,
    enter: (files: boolean) => {
      depth.current++
      if (files) setOver(true)
    },
    leave: () => {
      if (--depth.current <= 0) end()
    },
    end,
  }
}
