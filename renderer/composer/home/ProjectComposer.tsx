/*
 * Draws the composer for a project's page, together with what is missing before a conversation can
 * start. One fact steers it: whether the start place has an environment. Until it has, sending,
 * model and attachments are off while a draft can still be written, and either a notice or a
 * button to the environments stands below. That button is shared with the home page, which uses it
 * where no folder can be offered.
 */
import type { ReactNode, Ref } from 'react'
import { Composer } from '#renderer/composer/box/Composer.tsx'
import type { ComposerApi } from '#renderer/composer/box/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from './home.module.css'
import { homeObjection } from './pageState.ts'
import { hasEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { type HomeProject, useCloudLaunchClosed } from './slots.ts'
import type { HomePage } from './useHomePage.ts'

interface Props {
  page: HomePage
  project: HomeProject
  row: ReactNode
  composerRef: Ref<ComposerApi> | undefined
  children: ReactNode
}

/** Conversations of a project begin in one of its cloud environments. */
export function ProjectComposer({ page, project, row, composerRef, children }: Props) {
  // Decides what stands below a composer that is not ready: the notice if launching is closed, the
  // button otherwise. Once an environment is chosen, neither is drawn.
  const isClosed = useCloudLaunchClosed()
  const isReady = page.facts.start.environment !== null
  return (
    <div className={styles.project} data-project-composer={isReady ? 'ready' : 'disabled'}>
      <Composer
        apiRef={composerRef ?? null}
        draftKey={page.draftKey}
        placeholder={translate('projects.composer.placeholder', { name: project.name })}
        send={page.send}
        disabled={!isReady}
        objection={homeObjection(page.state, page.facts) ?? translate('web.choose_computer')}
        allowDraftWhileDisabled
        cloudTarget
        showModel={isReady}
        attach={isReady}
        row={row}
        rowLabel={translate('where.runs_in')}
      />
      {!isReady && isClosed && (
        <p role="status" className={styles.hint} data-project-closed="">
          {translate('environments.gate.closed_project')}
        </p>
      )}
      {!isReady && !isClosed && <EnvironmentsButton variant="ghost" />}
      {children}
    </div>
  )
}

/**
 * Draws nothing when there is no sheet to open, so callers can place it without asking first.
 */
export function EnvironmentsButton({ variant }: { variant: 'primary' | 'ghost' }) {
  if (!hasEnvironmentsSheet()) return null
  return (
    <div className={styles.actions}>
      <Button variant={variant} onClick={() => openEnvironmentsSheet()}>
        {translate('environments.title')}
      </Button>
    </div>
  )
}
