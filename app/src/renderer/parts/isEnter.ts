import type { KeyboardEvent } from 'react'

/** Whether Enter was pressed, and not only to end the composing of a Chinese or Japanese word. */
export const isEnter = ({ key, nativeEvent }: KeyboardEvent): boolean => key === 'Enter' && !nativeEvent.isComposing
