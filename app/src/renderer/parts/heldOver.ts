import { useRef, useState } from 'react'

/** Whether files are held over an area. Each element in it reports the pointer's coming and going, so they are counted. */
export function useHeldOver() {
  const depth = useRef(0)
  const [over, setOver] = useState(false)
  const end = () => {
    depth.current = 0
    setOver(false)
  }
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
