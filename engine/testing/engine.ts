import { createRunningCommands } from '#engine/jobs/runningCommands.ts'
import { createRun } from '#engine/run/run.ts'
import { runEngine } from '#engine/start/run.ts'
import { steps } from '#engine/store/steps.ts'
import { echo } from './echo.ts'

// A test that was killed leaves nothing behind.
const test = process.ppid
setInterval(() => process.ppid !== test && process.exit(), 500).unref()

// An Engine of tomorrow, with steps that nobody has written yet.
steps.push(...JSON.parse(process.env.TEST_STEPS ?? '[]'))

await runEngine(({ keys }) => ({
  guide: echo,
  model: () => echo,
  box: { seal: async (text) => text, open: async (text) => text },
  jobs: {
    run: createRun({ environment: process.env, keys: Object.values(keys), hidden: [] }),
    isTrusted: async (folder) => !folder.endsWith('-of-a-stranger'),
    commands: createRunningCommands(),
  },
  sandbox: async () => 'none',
  abilities: [],
  lookAtFolder: async () => ({ branch: 'main', dirty: true }),
  showRules: async () => {},
  routes: () => [],
}))
