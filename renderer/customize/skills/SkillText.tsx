/*
 * Draws the text of one skill, choosing the first case that fits: a problem goes before any body,
 * a missing body shows a skeleton, and a body appears as Markdown or, when asked for plain, as raw
 * text in a pre.
 */
import type { ReactNode } from 'react'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './skills.module.css'

interface SkillTextProps {
  body: string | undefined
  problem: string | undefined
  /** As it is written, with all that a drawn text hides. */
  isPlain: boolean
}

export function SkillText({ body, problem, isPlain }: SkillTextProps): ReactNode {
  // An empty problem is still a problem: the test against undefined lets it in, and || then puts
  // the general sentence in its place.
  if (problem !== undefined) return <Notice tone="error">{problem || translate('skills.blocked_one')}</Notice>
  // Only undefined means still loading; an empty body is drawn as the empty text it is.
  if (body === undefined) {
    return (
      <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.waiting}>
        {['100%', '94%', '98%', '60%'].map((width) => (
          <Skeleton key={width} width={width} height={16} />
        ))}
      </div>
    )
  }
  if (!isPlain) return <MarkdownView text={body} />
  return (
    <pre dir="auto" className={styles.plain} data-skill-file="">
      {spelledOut(body, true)}
    </pre>
  )
}
