/** What a person wrote: this one's words in a bubble, somebody else's under their name, another agent's in a frame. */
import { memo, type ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { PersonRow } from '#renderer/foundation/thread/types.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { PeerMessageFrame } from '#renderer/content/peer/PeerMessageFrame.tsx'
import { StyledToolbar, ToolbarItem } from '#renderer/kit/button/StyledToolbar.tsx'
import { CheckIcon, CopyIcon, PencilIcon, RewindIcon } from '#renderer/kit/icons/icons.ts'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { ImageThumbnail } from '#renderer/shell/pieces/media.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { LateResearchBlocks } from '#renderer/transcript/research/late.ts'
import { useThreadInfo } from '#renderer/transcript/threadInfo/threadInfo.ts'
import { messageMenuName, messageMenuTarget } from './messageMenu.ts'
import styles from './messages.module.css'
import { useOnce } from './once.ts'
import { type MessagePlace, useSpoken } from './spoken.ts'

interface UserMessageRowProps extends MessagePlace {
  row: PersonRow
  /**
   * Decides the layout, the role and whether there are buttons. The row's own fields are not asked
   * for it.
   */
  mine: boolean
  /** It was sent a moment ago. */
  arrived?: boolean
  tabbable?: boolean
  /**
   * Without a handler its button is left out, and the same goes for onRewind. Copying is offered
   * either way.
   */
  onEdit?: (() => unknown) | null | undefined
  onRewind?: (() => unknown) | null | undefined
}

export const UserMessageRow = memo(function UserMessageRow(props: UserMessageRowProps) {
  const { row, mine, arrived = false, tabbable = false, onEdit, onRewind } = props
  const { id, text, name, time, images } = row
  useLocale()
  const { turnOf } = useThreadInfo()
  // An id counts as arriving once. The row that claimed it keeps the mark while it stays mounted,
  // and a row mounted later for the same message does not get it. Other people's messages never
  // claim their id.
  const isArriving = useOnce(arrivedMessageIds, id, mine && arrived)
  // One word serves as class, data attribute and menu role, so the three cannot drift apart.
  const role = mine ? 'mine' : 'other'
  const spoken = useSpoken(text, props)

  // There are three layouts: mine is asked first, then isFromPeer, and what remains is another
  // person. Only my own text is given a turn for its mentions. Another person's avatar is
  // identified by the author's id, or by the name when there is no author.
  return (
    <ActionContextMenu target={messageMenuTarget(id, role, text)} name={messageMenuName(text)}>
      <article
        tabIndex={tabbable ? 0 : -1}
        aria-label={name ?? (mine ? translate('people.you') : undefined)}
        {...spoken}
        className={row.isFromPeer ? styles.peer : styles[role]}
        data-message-id={id}
        data-message-role={role}
        data-arrived={isArriving || undefined}
      >
        {mine ? (
          <>
            <div dir="auto" className={styles.bubble} data-has-images={images.length ? '' : undefined}>
              <Said row={row} turnId={turnOf(id)} />
            </div>
            <OwnActions text={text} onEdit={onEdit} onRewind={onRewind} />
          </>
        ) : row.isFromPeer ? (
          <PeerMessageFrame sender={name ?? ''} body={text} timestamp={time} />
        ) : (
          <>
            <Avatar id={row.author?.id ?? name ?? ''} name={name ?? ''} size={22} decorative />
            <div className={styles.said}>
              <p className={styles.author} data-find-skip="">
                <bdi className="cut">{name}</bdi>
                <time>{time}</time>
              </p>
              <Said row={row} turnId={null} />
            </div>
          </>
        )}
      </article>
    </ActionContextMenu>
  )
})

/**
 * Lives outside the component because it must outlast the rows: state inside a row would be lost
 * on unmounting, and the message would arrive again when it is next drawn. Nothing here removes an
 * id.
 */
export const arrivedMessageIds = new Set<string>()

/**
 * Draws pictures, then files, then words, and leaves out what is absent. A text of ' ' with one
 * picture gives the picture list alone, as blank text is not rendered. Of the blocks only the
 * files are handed on; the other lists are emptied and the refusal is null.
 */
function Said({ row: { text, images, blocks }, turnId }: { row: PersonRow; turnId: string | null }): ReactNode {
  return (
    <>
      {images.length > 0 && (
        <ul aria-label={translate('composer.images')} className={styles.images} data-message-images="">
          {images.map(({ url }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same picture may be sent twice
            <li key={at}>
              <ImageThumbnail src={url} name={translate('media.image_number', { number: formatNumber(at + 1) })} />
            </li>
          ))}
        </ul>
      )}
      {blocks && (
        <LateResearchBlocks blocks={{ files: blocks.files, queries: [], sources: [], pages: [], refusal: null }} />
      )}
      {text.trim() && <MarkdownView text={text} mentions {...(turnId && { mentionsTurnId: turnId })} />}
    </>
  )
}

function OwnActions({ text, onEdit, onRewind }: { text: string } & Pick<UserMessageRowProps, 'onEdit' | 'onRewind'>) {
  // The label, the icon and data-copied all hang on this one flag, so they change together. It
  // turns true only after a copy that worked, and falls back by itself after a while.
  const { copied, copy } = useCopied(text)
  // What the edit and rewind handlers give back is dropped: the toolbar neither waits for them nor
  // shows whether they failed.
  return (
    <StyledToolbar
      size="compact"
      aria-label={translate('reply.actions')}
      className={styles.actions}
      data-user-actions=""
    >
      <ToolbarItem
        label={translate(copied ? 'action.copied' : 'action.copy')}
        icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        data-user-copy=""
        data-copied={copied || undefined}
        onClick={copy}
      />
      {onEdit && (
        <ToolbarItem
          label={translate('common.edit')}
          icon={<PencilIcon size={14} />}
          data-user-edit=""
          onClick={() => void onEdit()}
        />
      )}
      {onRewind && (
        <ToolbarItem
          label={translate('actions.rewind')}
          icon={<RewindIcon size={14} />}
          data-user-rewind=""
          onClick={() => void onRewind()}
        />
      )}
    </StyledToolbar>
  )
}
