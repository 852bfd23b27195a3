/** The images, files and pasted texts of a draft, each with the button that takes it out. */
import type { KeyboardEvent } from 'react'
import { useStore } from 'zustand'
import { type Box, inSight, isLeaving } from '#renderer/composer/box/box.ts'
import { hasWords } from '#renderer/composer/box/message.ts'
import { type AttachmentItem, attachmentLabel, type FileItem } from '#renderer/foundation/attachments/items.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CloseIcon, FileIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { ClipPlayerDialog, ImageThumbnail } from '#renderer/shell/pieces/media.tsx'
import { PastedChip } from './PastedChip.tsx'
import { removeItem, unfoldPasted } from './takeIn.ts'
import styles from './tray.module.css'

/**
 * Draws from three facts in the box's stores and keeps no state of its own. Both ways of taking an
 * item out, the button and the Delete or Backspace key, end in remove, which moves the focus and
 * then edits the draft through removeItem.
 */
export function Attachments({ box, disabled }: { box: Box; disabled: boolean }) {
  useLocale()
  const items = useStore(box.draft, (draft) => inSight(draft).items)
  const leaving = useStore(box.draft, isLeaving)
  const isAutomation = useStore(box.automation)
  // The hint stays away while the draft carries a problem, even if words are missing. Whether the
  // automation is on goes into the question too, so this follows both stores.
  const needsWords = useStore(box.draft, (draft) => !draft.problem && !hasWords(inSight(draft), isAutomation))

  /** The keyboard goes on to the neighbour, so that several go with as many presses; the pointer, back to writing. */
  function remove({ id }: AttachmentItem, entry: Element | null, byKey: boolean) {
    // byKey is true for Delete and Backspace, and for a click whose detail is 0, which is what
    // Enter or Space on the button gives. Of a, b and c, removing b leads to c, and removing c,
    // which has nothing after it, back to b.
    const neighbour = byKey ? (entry?.nextElementSibling ?? entry?.previousElementSibling) : null
    const next = neighbour?.querySelector<HTMLElement>('[data-remove]') ?? box.field.current
    // The focus moves while the entry is still in the list. Were the item removed first, the
    // focused button would go with it and the focus would fall back to the page.
    next?.focus()
    removeItem(box, id)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>, item: AttachmentItem) {
    const { key, currentTarget: entry, target, repeat } = event
    // Keys in the dialog that an entry has opened come by here too.
    const isInEntry = target instanceof Node && entry.contains(target)
    // React passes events along the component tree, so only the DOM can tell whether a key was
    // pressed within the entry. The state of the draft is asked here as well, because disabling
    // the button doesn't stop keys pressed on the rest of the entry.
    if ((key !== 'Backspace' && key !== 'Delete') || !isInEntry || leaving) return
    event.preventDefault()
    // A held key removes one item only. The focus has moved to the neighbour by then, so repeats
    // would otherwise empty the whole tray.
    if (!repeat) remove(item, entry, true)
  }

  return (
    <div className={styles.attachments}>
      <ul aria-label={translate('composer.images')} className={`scroll ${styles.tray}`} data-tray="">
        {items.map((item) => (
          <li
            key={item.id}
            className={styles.entry}
            data-attachment={item.kind}
            onKeyDown={(event) => onKeyDown(event, item)}
          >
            {item.kind === 'image' && <ImageThumbnail src={item.url} name={attachmentLabel(item)} compact />}
            {item.kind === 'file' && <FileName item={item} />}
            {item.kind === 'pasted' && (
              <PastedChip item={item} locked={leaving || disabled} onInsert={() => unfoldPasted(box, item)} />
            )}
            <button
              type="button"
              className={styles.remove}
              data-remove=""
              aria-label={translate('composer.image_remove', { name: item.name })}
              disabled={leaving}
              onClick={({ currentTarget, detail }) => remove(item, currentTarget.parentElement, detail === 0)}
            >
              <CloseIcon size={12} />
            </button>
          </li>
        ))}
      </ul>
      {needsWords && (
        <p role="status" className={styles.hint} data-images-need-text="">
          {translate('composer.images_need_text')}
        </p>
      )}
    </div>
  )
}

function FileName({ item: { name, path, clip } }: { item: FileItem }) {
  // A file with a clip opens in a player; any other shows its path in a tooltip, kept left to
  // right so that its slashes stay in order.
  if (clip) {
    return (
      <span className={styles.name}>
        <FileIcon size={14} />
        <ClipPlayerDialog file={clip} name={name} />
      </span>
    )
  }
  return (
    <Tooltip label={<bdi dir="ltr">{path}</bdi>} side="top">
      <span className={styles.name}>
        <FileIcon size={14} />
        <span dir="auto" className="cut">
          {name}
        </span>
      </span>
    </Tooltip>
  )
}
