// How windows and the program's life cycle tell what happens.
import type { AppEvents } from './desktop.ts'

export class Signal<T = void> {
  readonly #listeners = new Set<(value: T) => void>()
  add(listener: (value: T) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
  fire(value: T) {
    for (const listener of this.#listeners) listener(value)
  }
}

export const appSignals = (): { [K in keyof AppEvents]: Signal<AppEvents[K]> } => ({
  openFile: new Signal(),
  openUrl: new Signal(),
  secondInstance: new Signal(),
  activate: new Signal(),
  allClosed: new Signal(),
  endangered: new Signal(),
  beforeQuit: new Signal(),
  willQuit: new Signal(),
})
