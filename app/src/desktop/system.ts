// What the operating system does for the program: opening things, the clipboard's rich text, secrets, links to the
// program. All of it goes through the system's own commands, which get data as arguments, variables or input, never
// as part of a command line. Those for macOS and Windows are untried.
import { spawn } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { windowsId } from './browser.ts'
import type { Desktop, RichText } from './desktop.ts'

interface RunOptions {
  input?: string
  env?: Record<string, string>
  /** What the command leaves running in the background would hold its output open. */
  quiet?: boolean
}

/** Runs a command and answers what it printed; a failure carries what it complained of. */
function run(command: string, args: string[], { input = '', env, quiet }: RunOptions = {}): Promise<string> {
  const { promise, resolve: done, reject } = Promise.withResolvers<string>()
  const output = quiet ? 'ignore' : 'pipe'
  const child = spawn(command, args, {
    stdio: ['pipe', output, output],
    env: { ...process.env, ...env },
    windowsHide: true,
  })
  let printed = ''
  let complaint = ''
  child.stdout?.setEncoding('utf8').on('data', (text: string) => (printed += text))
  child.stderr?.setEncoding('utf8').on('data', (text: string) => (complaint += text))
  child.stdin!.on('error', () => {}) // ended before it read everything: its exit code tells
  child.stdin!.end(input)
  child.on('error', error => reject(new Error(`“${command}” could not be run: ${error.message}`)))
  child.on(quiet ? 'exit' : 'close', code => {
    if (code === 0) done(printed)
    else reject(new Error(complaint.trim() || `“${command}” failed (${code}).`))
  })
  return promise
}

const powershell = (script: string, options?: RunOptions) =>
  run('powershell.exe', ['-NoProfile', '-NonInteractive', '-STA', '-Command', script], options)

// ----------------------------------------------------------------- opening

/** Hands `target` to the program that the system has for it. */
async function open(target: string, asText = false) {
  const program = { darwin: 'open', linux: 'xdg-open', win32: 'notepad.exe' }[process.platform as Desktop['platform']]
  const opened =
    process.platform === 'win32' && !asText
      ? powershell('Start-Process -FilePath $env:TARGET', { env: { TARGET: target } })
      : run(program, [target], { quiet: true })
  // Where no desktop runs, the command stays until the program that it started ends.
  const started = new Promise(done => setTimeout(done, 3000).unref())
  await Promise.race([opened, started])
  opened.catch(() => {})
}

export async function openUrl(url: string): Promise<void> {
  const { protocol, href } = new URL(url)
  if (!['http:', 'https:', 'mailto:'].includes(protocol))
    throw new Error(`Links of the kind “${protocol}” are not opened.`)
  await open(href)
}

export async function openPath(path: string, asText?: boolean): Promise<string> {
  const isThere = await stat(path).catch(() => undefined) // which a disk may never answer
  if (!isThere) return `There is no file “${path}”.`
  try {
    await open(resolve(path), asText)
    return ''
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  }
}

/** Shows a file in the system's file manager. */
export function reveal(path: string): void {
  const file = resolve(path)
  const shown = {
    darwin: () => run('open', ['-R', file]),
    win32: () => run('explorer.exe', [`/select,${file}`]).catch(() => {}), // it reports failure when it worked
    linux: () => {
      const uri = pathToFileURL(file).href.replaceAll(',', '%2C') // a comma would begin the next file
      const call = ['--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1']
      const method = ['org.freedesktop.FileManager1.ShowItems', `array:string:${uri}`, 'string:']
      return run('dbus-send', ['--session', '--print-reply', ...call, ...method]).catch(() => open(dirname(file)))
    },
  }[process.platform as Desktop['platform']]
  shown().catch((error: unknown) => console.error(`Could not show ${file}:`, error))
}

// --------------------------------------------------------------- clipboard

/**
 * Puts a text on the clipboard, as RTF and plain. False where that fails, and on Linux: its commands offer one kind only,
 * while a window offers HTML, which word processors there take.
 */
export async function copyRichText({ text, rtf }: RichText): Promise<boolean> {
  const hex = (of: string) => Buffer.from(of, 'utf8').toString('hex')
  const commands: Partial<Record<NodeJS.Platform, () => Promise<string>>> = {
    darwin: () =>
      run('osascript', ['-'], {
        input: `set the clipboard to {«class RTF »:«data RTF ${hex(rtf)}», «class utf8»:«data utf8${hex(text)}»}`,
      }),
    win32: () =>
      powershell(
        `Add-Type -AssemblyName System.Windows.Forms
         $both = [Console]::In.ReadToEnd() | ConvertFrom-Json
         $data = New-Object System.Windows.Forms.DataObject
         $data.SetData([System.Windows.Forms.DataFormats]::Rtf, $both.rtf)
         $data.SetText($both.text)
         [System.Windows.Forms.Clipboard]::SetDataObject($data, $true)`,
        {
          input: JSON.stringify({ rtf, text }).replace(
            /[^ -~]/g,
            sign => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
          ),
        },
      ),
  }
  const copied = commands[process.platform]?.().then(
    () => true,
    () => false,
  )
  return copied ?? false
}

// ----------------------------------------------------------------- secrets

const ENTRY = 'Quireworks'

// Linux and macOS keep one random key for the program; what it encrypts can lie in the settings.
const keyStores = {
  linux: {
    read: () => run('secret-tool', ['lookup', 'application', ENTRY]),
    write: (key: string) => run('secret-tool', ['store', `--label=${ENTRY}`, 'application', ENTRY], { input: key }),
  },
  darwin: {
    read: () => run('security', ['find-generic-password', '-s', ENTRY, '-a', ENTRY, '-w']),
    // Commands from its input, so that the key is in no process list.
    write: (key: string) =>
      run('security', ['-i'], { input: `add-generic-password -U -s ${ENTRY} -a ${ENTRY} -w ${key}\n` }),
  },
}

let key: Promise<Buffer> | undefined

/** The program's key, made at first use. */
function secretKey(): Promise<Buffer> {
  const store = keyStores[process.platform as keyof typeof keyStores]
  key ??= store
    .read()
    .catch(() => '')
    .then(async found => {
      if (found.trim()) return found
      await store.write(randomBytes(32).toString('base64'))
      return store.read()
    })
    .then(text => Buffer.from(text.trim(), 'base64'))
  key.catch(() => (key = undefined)) // the keyring may be unlocked later
  return key
}

/** Windows encrypts for the signed-in user by itself. */
const protectedData = async (act: 'Protect' | 'Unprotect', bytes: Uint8Array) =>
  Buffer.from(
    await powershell(
      `Add-Type -AssemblyName System.Security
       $bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd())
       [Convert]::ToBase64String([System.Security.Cryptography.ProtectedData]::${act}($bytes, $null, 'CurrentUser'))`,
      { input: Buffer.from(bytes).toString('base64') },
    ),
    'base64',
  )

export const secrets: Desktop['secrets'] = {
  async available() {
    if (process.platform === 'win32') return true
    return secretKey().then(
      found => found.length === 32,
      () => false,
    )
  },
  async encrypt(text) {
    if (process.platform === 'win32') return protectedData('Protect', Buffer.from(text))
    const start = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', await secretKey(), start)
    const hidden = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([start, cipher.getAuthTag(), hidden])
  },
  async decrypt(bytes) {
    if (process.platform === 'win32') return (await protectedData('Unprotect', bytes)).toString('utf8')
    const decipher = createDecipheriv('aes-256-gcm', await secretKey(), bytes.subarray(0, 12))
    decipher.setAuthTag(bytes.subarray(12, 28))
    return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8')
  },
}

// ---------------------------------------------------- links to the program

/** Lets the system start this program for `scheme:` links. A copy with its own profile leaves the system as it is. */
export function registerScheme(scheme: string, icon: string): void {
  if (process.env.QUIREWORKS_PROFILE) return
  const command = [process.execPath, process.argv[1]!]
  const registered = {
    linux: () => registerOnLinux(scheme, command, icon),
    darwin: () => registerOnMac(scheme, command),
    win32: async () => {
      const entry = `HKCU\\Software\\Classes\\${scheme}`
      const line = [...command, '%1'].map(part => `"${part}"`).join(' ')
      await run('reg.exe', ['add', entry, '/ve', '/d', `URL:${ENTRY}`, '/f'])
      await run('reg.exe', ['add', entry, '/v', 'URL Protocol', '/d', '', '/f'])
      await run('reg.exe', ['add', `${entry}\\shell\\open\\command`, '/ve', '/d', line, '/f'])
    },
  }[process.platform as Desktop['platform']]
  registered().catch((error: unknown) => console.error(`Links of the kind ${scheme}: will not open here:`, error))
}

/** The file's name and icon also tell the panels of Wayland desktops what to show for the windows. */
async function registerOnLinux(scheme: string, command: string[], icon: string) {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const name = `${windowsId(ENTRY)}.desktop`
  // Quoted twice: for the command line, then for the file. Outside the large desktops, `xdg-open` takes no quotes.
  const quoted = command.map(part =>
    /^[\w/.+-]+$/.test(part)
      ? part
      : `"${part.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`.replaceAll('\\', '\\\\'),
  )
  const entry = `[Desktop Entry]
Type=Application
Name=${ENTRY}
Exec=${quoted.join(' ')} %u
Icon=${icon}
NoDisplay=true
MimeType=x-scheme-handler/${scheme};
`
  const file = join(folder, name)
  if (existsSync(file) && readFileSync(file, 'utf8') === entry) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, entry)
  await run('xdg-mime', ['default', name, `x-scheme-handler/${scheme}`])
}

/** On macOS only a bundle can own a scheme: a small one that passes links on. */
async function registerOnMac(scheme: string, command: string[]) {
  const app = join(homedir(), `Applications/${ENTRY} Links.app`)
  if (existsSync(app)) return
  const line = command.map(part => `'${part.replaceAll("'", "'\\''")}'`).join(' ')
  const text = `"${`${line} `.replace(/["\\]/g, '\\$&')}"`
  const pass = `do shell script ${text} & quoted form of link & " > /dev/null 2>&1 &"`
  mkdirSync(dirname(app), { recursive: true })
  await run('osacompile', ['-o', app, '-'], { input: `on open location link\n${pass}\nend open location\n` })
  const types = JSON.stringify([{ CFBundleURLName: ENTRY, CFBundleURLSchemes: [scheme] }])
  await run('plutil', ['-insert', 'CFBundleURLTypes', '-json', types, `${app}/Contents/Info.plist`])
  const services = '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework'
  await run(`${services}/Support/lsregister`, ['-f', app])
}
