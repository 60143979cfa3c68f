// What the windows' pages may load and run. They show HTML made from users' data: nothing in it may act as the program.

/** A policy as one line. */
const join = (directives: string[]) => directives.map(each => each.replace(/\s+/g, ' ').trim()).join('; ')

/** For the program's own page. */
export const contentRules = join([
  "default-src 'self' file:",
  "script-src 'self' file: 'wasm-unsafe-eval'",
  "style-src 'self' file: 'unsafe-inline'",
  "img-src 'self' file: data: blob:",
  "font-src 'self' file: data:",
  "connect-src 'self' file:",
  "worker-src 'self' file: blob:",
  'frame-src http: https:',
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
])

/** For pages that the main process writes to files: the manual, a printed bibliography. */
export const secondaryWindowCsp = (): string =>
  join([
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    'img-src data: file: https:',
    'font-src data: file:',
    "base-uri 'none'",
  ])
