/** What came of the steps, and what stands in the way of the next one. */
import type { ReactNode } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ArchiveIcon, InfoIcon, PullRequestIcon, TerminalIcon } from '#renderer/kit/icons/icons.ts'
import type { IntegratePanelData } from './data.ts'
import { BackgroundWork, RecoveryAlert } from './Recovery.tsx'
import styles from './integrate.module.css'
import { Outcome } from './Outcome.tsx'
import type { Home } from './useHome.ts'
import type { Steps } from './useSteps.ts'
import { checksText } from './words.ts'

/**
 * The pull request comes first, then what stands in the way, then jobs, and last the outcome with
 * the offer to archive. While `open` is set, the outcome and the offer are held back and the other
 * lines stay.
 */
export function Standing({ home, steps, data }: { home: Home; steps: Steps; data: IntegratePanelData }): ReactNode {
  const { traffic, lookup, marks, isLoading, areOperationsKnown } = home
  const { outcome, open, isBusy, isOver } = steps
  // An intent counts as waiting only if it isn't stuck and no step is busy here. The line below
  // also asks for an intent, so loading alone doesn't show it.
  const isWaiting = isLoading || (marks.intent !== null && !marks.isStuck && !isBusy)
  // Held back while loading, since not knowing yet is no failure. After that, one of the two being
  // unknown is enough for the line.
  const isUnknown = !isLoading && !(traffic.areJobsKnown && areOperationsKnown)
  // Jobs inside the folder already get a row in `BackgroundWork`. `includes` compares objects, so
  // both lists must hold the same ones.
  const elsewhere = traffic.around.filter((job) => !traffic.inside.includes(job))
  return (
    <>
      <PullLine home={home} />
      {lookup?.kind === 'unavailable' && <Line icon={<InfoIcon size={16} />}>{translate('integrate.no_gh')}</Line>}
      {isUnknown && <Line icon={<InfoIcon size={16} />}>{translate('work.jobs_unavailable')}</Line>}
      {isWaiting && marks.intent !== null && (
        <Line icon={<TerminalIcon size={16} />} role="status">
          {translate('composer.menu_loading')}
        </Line>
      )}
      {elsewhere.map(({ id, cwd, command }) => (
        <Line key={id} icon={<TerminalIcon size={16} />} title={command}>
          {translate('work.jobs_conflict', { path: cwd ?? '' })}
        </Line>
      ))}
      {!isBusy && traffic.isLost && <RecoveryAlert home={home} steps={steps} />}
      <BackgroundWork home={home} script={data.scripts?.run ?? null} />
      {outcome?.text && !open && <Outcome steps={steps} outcome={outcome} />}
      {isOver && !data.tree.main && !open && (
        <Line icon={<ArchiveIcon size={16} />}>
          <p>{translate('integrate.archive_prompt')}</p>
          <span className={styles.choices}>
            <Button data-size="compact" onClick={steps.keepFolder}>
              {translate('integrate.keep_worktree')}
            </Button>
            <Button
              variant="primary"
              data-size="compact"
              disabled={isBusy}
              onClick={() => {
                // Both buttons call this. Here it comes before the step starts, so the call by
                // itself doesn't rule out archiving.
                steps.keepFolder()
                steps.start('archive')
              }}
            >
              {translate('integrate.archive')}
            </Button>
          </span>
        </Line>
      )}
    </>
  )
}

interface LineProps {
  icon: ReactNode
  role?: 'status'
  title?: string
  children: ReactNode
}

/**
 * What remains of the props, `role` and `title`, goes to the outer element as it is. A new field
 * of `LineProps` that is no HTML attribute has to be taken out here first.
 */
export const Line = ({ icon, children, ...props }: LineProps): ReactNode => (
  <div {...props} className={styles.told}>
    {icon}
    <div>{children}</div>
  </div>
)

function PullLine({ home: { pull } }: { home: Home }): ReactNode {
  const api = useHost(({ api }) => api)
  if (!pull.found) return null
  const { number, url, state } = pull.found
  const name = translate('integrate.pr_open', { number })
  return (
    <Line icon={<PullRequestIcon size={16} />}>
      <span>
        {/^https?:\/\//i.test(url) ? (
          <a
            href={url}
            className={styles.link}
            onClick={(event) => {
              // Keeps the window from following the link itself; the host gets the address
              // instead. If that call fails, nothing is shown.
              event.preventDefault()
              void api.openExternal(url).catch(() => {})
            }}
          >
            {name}
          </a>
        ) : (
          name
        )}
        {` · ${state.toLowerCase()} · ${checksText(pull.found)}`}
      </span>
    </Line>
  )
}
