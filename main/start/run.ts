/** Makes the services of the real host, and starts them. */
import { homedir } from 'node:os'
import type { Shell } from '#desktop/shell.ts'
import { heedProxy } from '#main/bridge/network.ts'
import { systemEngineNeeds } from '#main/engine/needs.ts'
import type { Processes } from '#main/run/processes.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { createHost } from './host.ts'
import { folderToOpen, type ThisBuild } from './settings.ts'
import { runStartup } from './startup.ts'
import type { TellOfDisk } from './unwritable.ts'

interface Begun {
  shell: Shell
  userData: string
  build: ThisBuild
  texts: HostTexts
  processes: Processes
  /** What the person gave this start. */
  words: string[]
  pageFolder: string
  tellOfDisk: TellOfDisk
}

/**
 * `launch` has only set the browser's start going, so the shell may not be ready yet; `runStartup`
 * learns how that went.
 */
export async function runHost({ shell, userData, build, texts, processes, words, pageFolder, tellOfDisk }: Begun) {
  await heedProxy(process.env)
  // The Engine's needs and the host get this same redaction.
  const secrets = createRedaction()
  // Where both name a field, the later one wins over what `systemEngineNeeds` gave.
  const host = createHost({
    ...systemEngineNeeds({ userData, build, texts, secrets, processes }),
    ...{ shell, process, console, build, texts, secrets, pageFolder },
    home: homedir(),
    folder: folderToOpen(words, build),
  })
  host.comingBack.begin(words)
  await runStartup(host, tellOfDisk)
  // Any text in the variable opens the gallery, even "0", and not before `runStartup` has finished
  // without an error.
  if (process.env['RIDAVUZ_GALLERY']) await host.menu.openGalleryWindow()
}
