let under = 0

/**
 * Runs a step after which keys may mean something else: a change of the library, the loading of its rows. Meanwhile
 * `data-busy` stands on the page's root, and the desktop layer lets the user's keys wait.
 */
export async function changing<T>(step: () => Promise<T>): Promise<T> {
  const { dataset } = document.documentElement
  under++
  dataset.busy = ''
  try {
    return await step()
  } finally {
    if (!--under) delete dataset.busy
  }
}
