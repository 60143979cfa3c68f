// The user's key for the assistant's service. It lies in a file, encrypted by the system's keyring, and nowhere else.

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Desktop } from '../../desktop/desktop.ts'
import { replaceFile } from '../disk/replaceFile.ts'

const agentKeyPath = ({ paths }: Desktop): string => join(paths.userData, 'agent-key.bin')

export const hasAgentKey = (desktop: Desktop): boolean => existsSync(agentKeyPath(desktop))

/** Nothing when there is no key, or none that the keyring can read. */
export async function loadAgentKey(desktop: Desktop): Promise<string | undefined> {
  try {
    return await desktop.secrets.decrypt(readFileSync(agentKeyPath(desktop)))
  } catch {
    return undefined
  }
}

/** An empty key removes the stored one. */
export async function saveAgentKey(desktop: Desktop, key: string): Promise<void> {
  const text = key.trim()
  if (!text) return rmSync(agentKeyPath(desktop), { force: true })
  if (!/^[ -~]+$/.test(text)) throw new Error('The text holds characters that no key has.')
  if (!(await desktop.secrets.available())) throw new Error('OS encryption is unavailable.')
  replaceFile(agentKeyPath(desktop), await desktop.secrets.encrypt(text))
}
