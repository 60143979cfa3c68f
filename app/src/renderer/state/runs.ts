// A long run that the main process works through while the window goes on. Its record is what a panel shows; closing the
// panel takes the record away and lets the run go on unseen.

export interface RunState<Result> {
  total: number
  done: number
  running: boolean
  results: Result[]
}

type Change<State> = (state: State) => Partial<State>

export interface Runner<State> {
  /** Whether a run is under way: there is only one at a time. */
  readonly busy: boolean
  /**
   * Shows `first`, then what `work` tells, then what it answers. `work` may ask `current` whether its run still counts.
   */
  start(
    first: State,
    work: (tell: (change: Change<State>) => void, current: () => boolean) => Promise<Partial<State>>,
  ): Promise<void>
  /** Forgets the run under way, for another document took the window. */
  forget(): void
}

export function createRunner<State extends RunState<unknown>>(
  get: () => State | null,
  set: (state: State | null) => void,
): Runner<State> {
  let under: object | undefined
  return {
    get busy() {
      return under !== undefined
    },
    async start(first, work) {
      const run = {}
      under = run
      const current = () => under === run
      const tell = (change: Change<State>) => {
        const state = get()
        if (current() && state) set({ ...state, ...change(state) })
      }
      set(first)
      try {
        const last = await work(tell, current)
        tell(() => last)
      } finally {
        tell(state => ({ ...state, running: false }))
        if (current()) under = undefined
      }
    },
    forget() {
      under = undefined
      set(null)
    },
  }
}
