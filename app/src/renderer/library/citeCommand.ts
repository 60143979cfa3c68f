// The command by which a LaTeX document cites entries: copied from the menu, and dropped where they are dragged.

/** Fills a cite command: `%K` becomes the keys, `%%` a percent sign. */
export const formatCiteCommand = (template: string, citeKeys: string[]): string =>
  template.replace(/%([%K])/g, (_, code: string) => (code === '%' ? '%' : citeKeys.join(',')))
