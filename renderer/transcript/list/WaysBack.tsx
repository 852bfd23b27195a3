/**
 * What lies over the transcript while the person reads above its end: the way down, and the message that was sent last.
 * Not of glass, which would be filtered anew for each line that moves under it.
 */
import { type ReactNode, useMemo, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowDownIcon, LocateIcon } from '#renderer/kit/icons/icons.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { TRAITS, type TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import type { TranscriptModel } from '#renderer/transcript/cells/model.ts'
import type { TranscriptProps } from './types.ts'
import styles from './waysBack.module.css'

interface JumpPillProps {
  model: TranscriptModel
  isMine: TranscriptProps['isMine']
  /** A turn runs. */
  live: boolean
  onJump(): void
}

/** It is there for as long as the person is away, so what came after it is what they haven't read. */
export function JumpPill({ model: { cells, order }, isMine, live, onJump }: JumpPillProps): ReactNode {
  const isNews = (cell: TranscriptCell) => TRAITS[cell.kind].news && !(cell.kind === 'person' && isMine(cell.row))
  // biome-ignore lint/correctness/useExhaustiveDependencies: one more word changes no count
  const count = useMemo(() => cells.filter(isNews).length, [order])
  const [read, setRead] = useState(count)
  if (count < read) setRead(count)
  const unread = Math.max(0, count - read)

  return (
    <button
      type="button"
      className={joinClasses('raised', styles.pill)}
      data-jump-to-bottom=""
      data-live={live ? '' : undefined}
      data-unread={unread > 0 ? '' : undefined}
      // A click leaves the focus where it is, in the composer mostly.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onJump}
    >
      {live ? <StateGlyph state="running" size={12} /> : unread > 0 && <i className={styles.unread} />}
      {pillText(live, unread)}
      <ArrowDownIcon size={14} />
    </button>
  )
}

function pillText(live: boolean, unread: number): string {
  const news = unread > 0 ? translatePlural('vuzez.unread', unread) : null
  if (!live) return news ?? translate('transcript.jump_to_bottom')
  return news ? translate('common.pair', { a: translate('timeline.live'), b: news }) : translate('timeline.live')
}

interface PinnedPromptProps {
  text: string
  /** The find bar has the place at the top. */
  findOpen: boolean
  onJump(): void
}

/** One line shows no more than this. */
const mostCharacters = 400

export const PinnedPrompt = ({ text, findOpen, onJump }: PinnedPromptProps): ReactNode => (
  <div
    className={joinClasses('raised', styles.prompt)}
    data-pinned-prompt=""
    data-find-open={findOpen ? '' : undefined}
  >
    <span className="cut" dir="auto">
      {text.trim().slice(0, mostCharacters) || translate('composer.images')}
    </span>
    <IconButton label={translate('transcript.jump_to_message')} icon={<LocateIcon size={14} />} onClick={onJump} />
  </div>
)
