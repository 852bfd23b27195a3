import { runEngine } from '#engine/start/run.ts'
import { echo } from './echo.ts'

await runEngine(() => ({
  provider: echo,
  sandbox: async () => 'none',
  abilities: [],
  lookAtFolder: async () => ({ branch: 'main', dirty: true }),
  routes: () => [],
}))
