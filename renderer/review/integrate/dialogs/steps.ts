import type { IntegratePanelData } from '#renderer/review/integrate/data.ts'
import type { Work } from '#renderer/review/integrate/facts.ts'
import type { Home } from '#renderer/review/integrate/useHome.ts'
import type { Steps } from '#renderer/review/integrate/useSteps.ts'

export interface StepProps {
  home: Home
  steps: Steps
  /** What the dialog shows, and the step is about. */
  seen: IntegratePanelData
  work: Work
}
