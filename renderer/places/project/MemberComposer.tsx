/*
 * Shows a project's composer to someone who can't write in it: disabled, with the reason and, if
 * the project has one, a chip for its repository. The chip's link is built by repositoryAddress,
 * which is undefined where no address can be made.
 */
import type { ReactNode } from 'react'
import { Composer } from '#renderer/composer/box/Composer.tsx'
import type { Project } from '#renderer/foundation/cloud/projects.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { RepositoryChip } from '#renderer/kit/styled/references/ReferenceChips.tsx'
import styles from './project.module.css'

type Repository = Pick<Project, 'defaultRepoProvider' | 'defaultRepo' | 'defaultBranch'>

/** Of the repository's page on its code host, if that is known. */
export function repositoryAddress({ defaultRepoProvider, defaultRepo, defaultBranch }: Repository): string | undefined {
  // Exactly one slash is let through: 'acme/site' passes, while 'acme' and 'a/b/c' give no link.
  if (defaultRepoProvider !== 'github' || !/^[\w.-]+\/[\w.-]+$/.test(defaultRepo)) return undefined
  // Encoded piece by piece so that slashes in a branch survive: 'feat/a#1' becomes 'feat/a%231'.
  // An empty branch stays empty, and the '/tree/' part is dropped.
  const branch = defaultBranch.split('/').map(encodeURIComponent).join('/')
  return `https://github.com/${defaultRepo}${branch && `/tree/${branch}`}`
}

/**
 * Sends nothing and answers with an error that has no message; the reason already stands in the
 * composer's objection.
 */
const refuse = () => ({ kind: 'error', message: null }) as const

/** Only the owner begins conversations in a project. */
export function MemberComposer({ project }: { project: Project }): ReactNode {
  const { id, name, defaultRepo, defaultBranch } = project
  return (
    <div data-project-composer="disabled">
      <Composer
        draftKey={`project ${id}`}
        placeholder={translate('projects.composer.placeholder', { name })}
        send={refuse}
        disabled
        objection={translate('projects.composer.unavailable')}
        showModel={false}
        rowLabel={translate('projects.composer.repository')}
        row={
          defaultRepo && (
            <RepositoryChip
              repo={defaultRepo}
              branch={defaultBranch || undefined}
              href={repositoryAddress(project)}
              aria-label={`${translate('projects.composer.repository')} ${defaultRepo}`}
            />
          )
        }
      />
      <p className={styles.quiet}>{translate('projects.composer.unavailable')}</p>
    </div>
  )
}
