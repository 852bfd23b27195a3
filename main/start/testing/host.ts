/** The whole host on a shell in memory. Its Engines are programs that do what the test says. */
import { EventEmitter } from 'node:events'
import { mkdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { createFakeShell, type FakePage, type FakeShellOptions } from '#desktop/fake/fakeShell.ts'
import { createStillWorld } from '#main/engine/testing/world.ts'
import type { OwnProcess } from '#main/quit/quit.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { createHost } from '#main/start/host.ts'
import { runStartup } from '#main/start/startup.ts'

export interface TestHostOptions extends Omit<FakeShellOptions, 'dataFolder' | 'ready'> {
  /** The data folder of an earlier one, to begin where that has ended. */
  userData?: string
  folder?: string | null
  words?: string[]
}

export function createTestHost({ folder = null, words = [], ...options }: TestHostOptions = {}) {
  const still = createStillWorld()
  const userData = options.userData ?? still.userData
  /** Whatever a page has, it has stored. */
  const script = (page: FakePage) => {
    page.listen(
      'vl:check-drafts',
      (check) => void page.invoke('vl:drafts-checked', check, { saved: true, active: false }),
    )
  }
  const shell = createFakeShell({ script, ...options, dataFolder: userData, ready: false })
  const { clock } = shell
  const texts = createHostTexts({ userData, localeFolder: userData, languages: () => ['en'] })
  const host = createHost({
    ...still.needs,
    clock,
    shell,
    process: Object.assign(new EventEmitter(), { pid: process.pid, exit() {} }) as unknown as OwnProcess,
    console: { error() {}, warn() {} },
    userData,
    texts,
    secrets: still.secrets,
    build: { packaged: false, resources: null, name: 'Ridavuz', version: '0.10.5', platform: 'linux' },
    home: still.home,
    pageFolder: userData,
    folder,
  })

  return {
    ...host,
    shell,
    programs: still.programs,
    leave: still.leave,
    /** A real folder to work in. */
    project(name: string) {
      const path = join(still.home, name)
      mkdirSync(path, { recursive: true })
      return realpathSync(path)
    },
    begin() {
      host.comingBack.begin(words)
      return runStartup(host)
    },
    /** Moves time on; what waits for the machine itself gets its turn as well. */
    async elapse(ms: number) {
      for (let gone = 0; gone <= ms; gone += 50) {
        for (let turn = 0; turn < 5; turn++) await new Promise((next) => setImmediate(next))
        if (gone < ms) await clock.advance(Math.min(50, ms - gone))
      }
    },
  }
}
