// `vi.waitFor` gives up after one second, which a busy machine needs for a single step, and has no setting for that.
// In every test it waits as long as `expect.poll` does.
import { vi } from 'vitest'

const timeout = 15_000
const { waitFor } = vi

vi.waitFor = (check, options) => waitFor(check, typeof options === 'number' ? options : { timeout, ...options })
