/** Opens a page in the person's browser. That may begin with it, and has to outlive us. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'

export interface OpenNeeds {
  environment: Record<string, string>
  systemRoot: string
  find(name: string): Promise<string | null>
}

export async function openPage(address: string, { environment, systemRoot, find }: OpenNeeds) {
  const { protocol, href } = new URL(address)
  if (protocol !== 'https:') return
  const opener = {
    darwin: ['/usr/bin/open'],
    win32: [join(systemRoot, 'System32', 'rundll32.exe'), 'url.dll,FileProtocolHandler'],
  }[process.platform as string] ?? [await find('xdg-open')]
  const [file, ...args] = opener
  if (!file) return
  const options = { env: environment, detached: true, stdio: 'ignore', windowsHide: true } as const
  spawn(file, [...(args as string[]), href], options)
    .on('error', () => {})
    .unref()
}
