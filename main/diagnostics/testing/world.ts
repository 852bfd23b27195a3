/** Diagnostics around windows on a shell in memory, with files of their own. */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type { FakeShellOptions } from '#desktop/fake/fakeShell.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { OwnProcess } from '#main/quit/quit.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import { createDiagnostics } from '#main/diagnostics/diagnostics.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'

/**
 * Builds the diagnostics over the shell, clock and user folder of the test windows, and starts
 * them before it returns. Exits, quits, console lines and broadcasts all go into the one `log`, so
 * a test can compare their order too.
 */
export function createTestDiagnostics({ root, ...options }: FakeShellOptions & { root?: string } = {}) {
  const windows = createTestWindows({ root, ...options })
  const { shell, clock, userData, windowContexts, texts } = windows
  const secrets = createRedaction({ homeFolders: [windows.root] })
  const log: string[] = []
  // Stands for the process: an emitter, so that `happens` can raise its events, with an `exit`
  // that writes a line and lets the test go on.
  const own = Object.assign(new EventEmitter(), { pid: 4711, exit: (code: number) => void log.push(`exit ${code}`) })
  const write = (...values: unknown[]) => void log.push(values.join(' '))
  const world = {
    quitting: false,
    /** What Engines answer. */
    answer: (async () => Response.json({})) as Fetch,
    /** What the person does about a quit. */
    quits: async () => void log.push('asks to quit'),
  }
  const logger = { error: write, warn: write }
  const diagnostics = createDiagnostics({
    shell,
    clock,
    // Looks up `answer` at each call, so a test can put another one there after the diagnostics
    // were made.
    fetch: (...given) => world.answer(...given),
    userData,
    environment: { RIDAVUZ_ENGINE_BIN: join(windows.root, 'bin', 'ridavuz') },
    windowContexts,
    texts,
    secrets,
    build: { packaged: false, resources: null, version: '0.10.5' },
    system: { platform: 'linux', release: '6.1', architecture: 'x64' },
    console: logger,
    process: own as unknown as OwnProcess,
    quit: () => ({
      // Read at the moment of asking, like `quits` below, so a test can change its mind midway.
      isQuitting: () => world.quitting,
      quitWithConfirmation: () => world.quits(),
      forceQuit: async () => void log.push('quits'),
    }),
    services: {
      isReplay: () => false,
      describeUpdates: () => 'not set up',
      usageReportingOn: () => true,
      isSignedIn: () => false,
      broadcastHostState: () => void log.push('host state'),
    },
  })
  diagnostics.initDiagnostics(() => {})
  // Adds to `world` itself. With a copy, a test that sets `answer`, `quits` or `quitting` on the
  // result would change nothing for the diagnostics, which look at `world`.
  return Object.assign(world, {
    ...windows,
    diagnostics,
    secrets,
    log,
    logger,
    folder: join(userData, 'diagnostics'),
    project: windows.folder,
    /** Something that happens to the whole process. */
    happens: (event: string, ...values: unknown[]) => own.emit(event, ...values),
    problems: () => diagnostics.recentProblems().map(({ kind, detail }) => `${kind}: ${detail}`),
  })
}
