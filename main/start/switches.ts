/** What the browser is told at its start. */
import { arch, availableParallelism } from 'node:os'
import type { StartSwitches } from '#desktop/shell.ts'

export const startSwitches = (): StartSwitches => ({
  disabledFeatures: ['NetworkErrorLogging', 'Reporting'],
  reducedMotion: needsReducedMotion(process.platform, arch(), isTranslated(process.env), availableParallelism()),
})

/** Windows names the processor that is there, whichever one it plays for this program. */
const isTranslated = (environment: NodeJS.ProcessEnv) => /^ARM/i.test(environment.PROCESSOR_IDENTIFIER ?? '')

/** Windows on ARM that translates this program, with hardly a processor for it, can't draw moving things as well. */
export const needsReducedMotion = (system: string, architecture: string, translated: boolean, processors: number) =>
  system === 'win32' && architecture === 'x64' && translated && processors <= 2
