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

/** A signal of which nothing is lost: what comes before anyone listens waits for the first who does. */
class Inbox<T> extends Signal<T> {
  #early: T[] | undefined = []
  override add(listener: (value: T) => void): () => void {
    const off = super.add(listener)
    const early = this.#early ?? []
    this.#early = undefined
    for (const value of early) this.fire(value)
    return off
  }
  override fire(value: T) {
    if (this.#early) this.#early.push(value)
    else super.fire(value)
  }
}

export const appSignals = (): { [K in keyof AppEvents]: Signal<AppEvents[K]> } => ({
  openFile: new Inbox(),
  openUrl: new Inbox(),
  secondInstance: new Inbox(),
  activate: new Signal(),
  allClosed: new Signal(),
  endangered: new Signal(),
  beforeQuit: new Signal(),
  willQuit: new Signal(),
})
