/**
 * The files that a link field names. Most programs write `description:path:type` for each file, with ";" between them
 * and `\:`, `\;` and `\\` for the signs themselves; any other value is one path.
 */

const TEXT = String.raw`(?:\\[^]|[^\\:;])*`
/** `PDF` or `application/pdf`. A path with colons of its own, such as `file:///C:/x.pdf`, doesn't end like this. */
const TYPE = String.raw`(?:[a-z]+/[\w.+-]+|[\w +]*)`
const FILE = String.raw`(?!/|\w+://)${TEXT}:${TEXT}:${TYPE}`
const LIST = new RegExp(`^${FILE}(?:;${FILE})*;?$`, 'i')
const PATHS = new RegExp(`(${TEXT}:)(${TEXT})(:[^:;]*(?:;|$))`, 'g')

export function linkedFiles(value: string): string[] {
  const paths: string[] = []
  changeLinkedFiles(value, path => void paths.push(path))
  return paths
}

/** The value with other paths, in the form that it had. A path for which there is no new one stays. */
export function changeLinkedFiles(value: string, change: (path: string) => string | undefined | void): string {
  const text = value.trim()
  if (!LIST.test(text)) return (text && change(text)) || value
  return text.replace(PATHS, (file: string, before: string, written: string, after: string) => {
    const path = written.replace(/\\([\\:;])/g, '$1').trim()
    const changed = path && change(path)
    return changed ? before + changed.replace(/[\\:;]/g, '\\$&') + after : file
  })
}
