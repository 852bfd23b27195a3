import { afterAll } from 'vitest'
import { createEngines, type TestEngine } from './engines.ts'

/** One Engine for all tests of a file, which ends with them. To be called at the file's top. */
export async function engineForFile(): Promise<TestEngine> {
  const engines = await createEngines()
  afterAll(() => engines.end())
  return engines.start()
}
