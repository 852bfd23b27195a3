import { runEngine } from '#engine/start/run.ts'
import { echo } from './echo.ts'

// A test that was killed leaves nothing behind.
const test = process.ppid
setInterval(() => process.ppid !== test && process.exit(), 500).unref()

await runEngine(() => ({
  provider: echo,
  sandbox: async () => 'none',
  abilities: [],
  lookAtFolder: async () => ({ branch: 'main', dirty: true }),
  routes: () => [],
}))
