/*
 * Runs an Engine in which echo is both the guide and the model, whichever is asked for. Sealing
 * leaves text as it is, git has nothing to tell and no file is secret, while commands and schedule
 * share one rule for trusted folders.
 */
import { systemClock } from '#core/clock.ts'
import { createRunningCommands } from '#engine/jobs/runningCommands.ts'
import { createRun } from '#engine/run/run.ts'
import { createSchedule } from '#engine/schedule/schedule.ts'
import { runEngine } from '#engine/start/run.ts'
import { steps } from '#engine/store/steps.ts'
import { echo } from './echo.ts'

// A test that was killed leaves nothing behind.
const test = process.ppid
// Once the parent is gone, the system gives this process another one, so `ppid` changes. `unref`
// keeps the timer from holding the process open.
setInterval(() => process.ppid !== test && process.exit(), 500).unref()

// An Engine of tomorrow, with steps that nobody has written yet.
steps.push(...JSON.parse(process.env.TEST_STEPS ?? '[]'))

/**
 * The folder's name decides: "/tmp/a" is trusted, "/tmp/a-of-a-stranger" is not.
 */
const isTrusted = async (folder: string) => !folder.endsWith('-of-a-stranger')
const none = async () => ({ kind: 'none' as const })

await runEngine(({ keys, workspace, log }) => ({
  guide: echo,
  model: () => echo,
  box: { seal: async (text) => text, open: async (text) => text },
  jobs: {
    run: createRun({ environment: process.env, keys: Object.values(keys), hidden: [] }),
    isTrusted,
    commands: createRunningCommands(),
  },
  schedule: (given) =>
    createSchedule({
      ...{ ...given, workspace, log, isTrusted, clock: systemClock },
      git: { graph: none, status: none, diff: none },
      fenceFor: async () => ({ isSecret: () => false }),
    }),
  sandbox: async () => 'none',
  abilities: [],
  lookAtFolder: async () => ({ branch: 'main', dirty: true }),
  showRules: async () => {},
  routes: () => [],
}))
