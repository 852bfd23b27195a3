/**
 * The browser's companion, a program beside this one, reaches the Engine of the folder that the person has chosen for it.
 * It finds it by a file in its own folder, which goes as soon as no window shows that Engine any more.
 */
import { statSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { RaiseFence } from '#main/bridge/fence.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { ridavuzHome } from '#main/windows/folders.ts'
import { describeChromeTarget, type DescribeNeeds } from './describe.ts'
import { createChromeTargetSelector } from './selector.ts'

export interface ChromeTargetNeeds extends DescribeNeeds {
  environment: Environment
  home: string
  /** Pages are shown a recorded Engine. */
  replay(): boolean
  fence: RaiseFence
  canonicalFolder(path: string): string | null
}

export function chromeTargetDirectory(environment: Environment, home: string): string | null {
  const named = environment.CHROMEOSSEL_STATE_DIR?.trim() || join(ridavuzHome(environment, home), 'chromeossel')
  return isAbsolute(named) && !named.includes('\0') ? resolve(named) : null
}

export type ChromeTarget = ReturnType<typeof createChromeTarget>

export function createChromeTarget(needs: ChromeTargetNeeds) {
  const { fence, canonicalFolder } = needs
  const folder = chromeTargetDirectory(needs.environment, needs.home)
  const selector = createChromeTargetSelector({
    folder,
    describe: (source, signal) => describeChromeTarget(source, signal, needs),
  })

  async function connect(window: WindowContext) {
    const { engine, folder } = window
    const source = engine?.chromeSource()
    const isItself = () => folder !== null && canonicalFolder(folder) === folder
    if (needs.replay() || !engine || !source || source.workspace !== folder || !isItself()) return 'unavailable'
    const before = fence(window)
    return selector.select(engine, source, () => before.holds('window', 'folder', 'engine') && isItself())
  }

  return {
    /** Whether there is such a program on this computer. */
    hasCompanion: () => folder !== null && statSync(folder, { throwIfNoEntry: false })?.isDirectory() === true,
    /** Withdraws an Engine, or whichever was published. */
    async releaseChromeTarget(engine: EngineSupervisor | null) {
      selector.release(engine)
    },
    handlers: {
      'vl:chrome-target': async (window, command) => ({
        status: command === 'connect' ? await connect(window) : selector.release(null),
      }),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
