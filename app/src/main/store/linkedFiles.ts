/**
 * The files that a link field names. Most programs write `description:path:type` for each file, with ";" between them
 * and `\:`, `\;` and `\\` for the signs themselves. Any other value is one path, or several with ";" between them.
 */

const TEXT = String.raw`(?:\\[^]|[^\\:;])*`
/** `PDF` or `application/pdf`. A path with colons of its own, such as `file:///C:/x.pdf`, doesn't end like this. */
const TYPE = String.raw`(?:[a-z]+/[\w.+-]+|[\w +]*)`
const FILE = String.raw`(?!/|\w+://)${TEXT}:${TEXT}:${TYPE}`
const LIST = new RegExp(`^${FILE}(?:;${FILE})*;?$`, 'i')
const PATHS = new RegExp(`(${TEXT}:)(${TEXT})(:[^:;]*(?:;|$))`, 'g')

/** Between plain paths. A name may hold a ";" too: a path begins where one from the top does. */
const BETWEEN_PATHS = /(;\s*(?=\/|[a-z]:[\\/]|file:\/))/i

export function linkedFiles(value: string): string[] {
  const paths: string[] = []
  changeLinkedFiles(value, path => void paths.push(path))
  return paths
}

/** The value with other paths, in the form that it had. A path for which there is no new one stays. */
export function changeLinkedFiles(value: string, change: (path: string) => string | undefined | void): string {
  let isChanged = false
  const changed = (path: string): string | undefined => {
    const other = (path && change(path)) || undefined
    isChanged ||= other !== undefined
    return other
  }
  // Some programs write the backslashes of such a list as TeX.
  const text = value.trim().replaceAll('$\\backslash$', '\\')
  const result = LIST.test(text)
    ? text.replace(PATHS, (file: string, before: string, written: string, after: string) => {
        const path = changed(written.replace(/\\([\\:;])/g, '$1').trim())
        return path ? before + path.replace(/[\\:;]/g, '\\$&') + after : file
      })
    : text
        .split(BETWEEN_PATHS)
        .map((path, i) => (i % 2 ? path : (changed(path.trim()) ?? path)))
        .join('')
  return isChanged ? result : value
}
