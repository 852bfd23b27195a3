/** The application shows nothing without the browser's sandbox: what a page could do then, nobody can answer for. */
import type { HostTexts } from '#main/texts/texts.ts'
import type { ShowStartupDialog } from './question.ts'
import type { ThisBuild } from './settings.ts'

/** The sandbox doesn't work for root, who in a checkout is a developer in a container. */
export const runsWithoutSandbox = (words: readonly string[], isRoot: boolean, build: ThisBuild) =>
  words.includes('--no-sandbox') || (isRoot && build.packaged)

export interface RefusalNeeds {
  build: ThisBuild
  texts: Pick<HostTexts, 'hostTranslate'>
  showStartupDialog: ShowStartupDialog
  end(code: number): never
}

export async function refuseWithoutSandbox({ build, texts, showStartupDialog, end }: RefusalNeeds): Promise<never> {
  console.error("[ridavuz] Ridavuz never runs without the browser's sandbox.")
  if (!build.packaged) end(1)
  const question = {
    kind: 'error' as const,
    message: texts.hostTranslate('startup.sandbox_blocked'),
    detail: texts.hostTranslate('startup.sandbox_blocked_detail'),
    buttons: [texts.hostTranslate('startup.quit')],
  }
  await showStartupDialog(question, { hardwareAcceleration: false }).catch(() => {})
  return end(1)
}
