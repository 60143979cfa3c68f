/**
 * For a button that removes or changes something: the second click of a double click does nothing. By then the next thing
 * may lie under the pointer, or the same would be done to it twice.
 */
export const oneClick =
  (act: () => unknown) =>
  ({ detail }: { detail: number }): void => {
    if (detail < 2) act()
  }
