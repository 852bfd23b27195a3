// Ends the output of a test run with one line that says it all, and leaves a list of the files that failed.
import { writeFileSync } from 'node:fs'

export default class Summary {
  onTestRunEnd(modules, errors) {
    const counts = { passed: 0, failed: 0, skipped: 0 }
    const again = []
    for (const module of modules) {
      if (module.state() === 'failed' && [...module.children.allTests()].length === 0) counts.failed++
      for (const test of module.children.allTests()) {
        const { state } = test.result()
        if (state in counts) counts[state]++
        if (test.diagnostic()?.flaky) again.push(`${module.relativeModuleId} > ${test.fullName}`)
      }
    }
    const failed = modules
      .filter((module) => module.state() === 'failed')
      .map(({ relativeModuleId }) => relativeModuleId)
    // An error outside all tests belongs to no file, and no second run would clear it.
    if (process.env.FAILED_FILES && failed.length && !errors.length) {
      writeFileSync(process.env.FAILED_FILES, failed.join('\n'))
    }
    const skipped = counts.skipped ? `, ${counts.skipped} skipped` : ''
    const retried = again.length ? `, ${again.length} on the second try: ${again.join('; ')}` : ''
    process.stdout.write(`\n${counts.passed} passed, ${counts.failed} failed${skipped}${retried}\n`)
  }
}
