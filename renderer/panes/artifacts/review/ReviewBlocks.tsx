/** A text whose every section can be talked about. */
import { type MouseEvent, memo, type ReactNode, useRef, useState } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { AddCommentIcon, CloseIcon, PencilIcon } from '#renderer/kit/icons/icons.ts'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import styles from '#renderer/panes/artifacts/artifacts.module.css'
import {
  type PendingReviewComment,
  queuePendingComment,
  removePendingComments,
} from '#renderer/review/comments/pending.ts'
import type { ReviewBlock } from './blocks.ts'
import { aboutSection, keepBegunWords, updateArtifactComment, useBegunWords, useWordsPastEnd } from './comments.ts'
import { WordsForm } from './WordsForm.tsx'

interface ReviewBlocksProps {
  blocks: readonly ReviewBlock[]
  isMarkdown: boolean
  title: string
  scope: string
  comments: readonly PendingReviewComment[]
  /** The section that is being talked about, counted from one. */
  open: number | null
  onOpen(section: number | null): void
}

/**
 * Elements that do something of their own when pressed. The search goes upwards from the target,
 * so an icon inside a button counts as the button, and the press doesn't open a comment as well.
 */
const ownPress = 'a, button, input, textarea, select, summary, label, [role="button"]'

/** A press on the text itself, and not the end of selecting some of it. */
const isPlainPress = ({ target }: MouseEvent) =>
  !(target as Element).closest(ownPress) && (getSelection()?.isCollapsed ?? true)

/**
 * Deals out the comments and begun words to the sections. Sections count from one, while the index
 * counts from zero.
 */
export function ReviewBlocks({ blocks, comments, ...rest }: ReviewBlocksProps): ReactNode {
  const pastEnd = useWordsPastEnd(rest.scope, blocks.length, rest.open)
  // A comment's startLine is a section number. With 3 blocks, one at 5 gives min(5, 3) = 3 and
  // stands at the last block, where `at` is 2; one at 2 stays at the second.
  return blocks.map((block, at) => {
    // What was said about the end of a text that has become shorter stands at its end.
    const own = comments.filter(({ startLine }) => Math.min(startLine, blocks.length) === at + 1)
    // Only the last section takes these, so each begun comment on a vanished section has a single
    // form.
    const left = at + 1 === blocks.length ? pastEnd : []
    // biome-ignore lint/suspicious/noArrayIndexKey: a section is known by its place
    return <Section key={at} {...rest} {...{ block, section: at + 1, own, left }} />
  })
}

interface SectionProps extends Omit<ReviewBlocksProps, 'blocks' | 'comments'> {
  block: ReviewBlock
  section: number
  own: readonly PendingReviewComment[]
  /** Sections that are gone, and of which somebody was writing. */
  left: readonly number[]
}

function Section({ block: { text, excerpt }, section, own, left, isMarkdown, ...rest }: SectionProps) {
  const { scope, open, onOpen } = rest
  // Empty words count as none here. A form that is there only for its words would vanish on being
  // emptied, which is why NewComment opens the section as soon as its field takes the focus.
  const hasWords = Boolean(useBegunWords(scope, aboutSection(section)))
  // The numbers of the sections that get a form here. For the last of 3 sections with words left
  // from 5, this is [5] while it is closed and without words, and [3, 5] once it is opened.
  const written = open === section || hasWords ? [section, ...left] : left
  const hasNotes = own.length > 0 || written.length > 0
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: its button does the same
    <section
      className={styles.block}
      data-review-block={section - 1}
      data-commented={hasNotes ? '' : undefined}
      onClick={(event) => isPlainPress(event) && onOpen(section)}
    >
      <BlockText text={text} isMarkdown={isMarkdown} />
      <IconButton
        data-size="compact"
        className={styles.later}
        label={translate('common.pair', {
          a: translate('artifacts.add_comment'),
          b: translate('artifacts.section', { n: formatNumber(section) }),
        })}
        icon={<AddCommentIcon size={16} />}
        data-artifact-add-comment=""
        onClick={() => onOpen(section)}
      />
      {hasNotes && (
        // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: no press in here is one on the text
        <div className={styles.notes} onClick={(event) => event.stopPropagation()}>
          {own.length > 0 && (
            <ul data-block-comments="">
              {own.map((comment) => (
                <Comment key={comment.id} scope={scope} comment={comment} />
              ))}
            </ul>
          )}
          {written.map((about) => (
            <NewComment key={about} {...rest} section={about} excerpt={about === section ? excerpt : ''} />
          ))}
        </div>
      )}
    </section>
  )
}

interface NewCommentProps extends Pick<SectionProps, 'section' | 'title' | 'scope' | 'open' | 'onOpen'> {
  excerpt: string
}

/**
 * Writes a comment for one section, which may be gone from the text: the form then stands at the
 * last section and has an empty excerpt.
 */
function NewComment({ section, excerpt, title, scope, open, onOpen }: NewCommentProps) {
  const isOpen = open === section
  const about = aboutSection(section)
  // Closes only if this section is the open one. Several forms can be there at once, and ending
  // one that was left must not close another.
  const close = () => isOpen && onOpen(null)
  const say = (text: string) => {
    // Path and lines are used in the artifact's own sense: the title is the path, and the section
    // number is both first and last line. ReviewBlocks finds the comment's place by that
    // startLine.
    queuePendingComment(scope, { path: title, startLine: section, endLine: section, snippet: excerpt, text })
    // Begun words would keep the form there even after closing, so they have to go once the
    // comment is queued.
    keepBegunWords(scope, about, null)
    close()
  }
  return (
    <WordsForm
      {...{ scope, about }}
      label={translate('artifacts.add_comment')}
      placeholder={translate('artifacts.add_comment_placeholder')}
      done={translate('editor.save')}
      onTake={isOpen ? undefined : () => onOpen(section)}
      onDone={say}
      onClose={close}
    />
  )
}

/**
 * Both props are plain values, so memo holds: opening a section or writing in it doesn't render
 * its Markdown again.
 */
const BlockText = memo(function BlockText({ text, isMarkdown }: { text: string; isMarkdown: boolean }) {
  return isMarkdown ? <MarkdownView text={text} size="reading" /> : <pre dir="ltr">{text}</pre>
})

/**
 * Shows a queued comment, or its form while it is being edited. Begun words alone bring the form
 * back after a remount, although isAsked starts as false.
 */
function Comment({ scope, comment: { id, text } }: { scope: string; comment: PendingReviewComment }) {
  // The prefix and the id make a key for each comment, so edits of two comments in one scope don't
  // mix.
  const about = `comment ${id}`
  // Compared with null, unlike in Section: an empty string still counts as begun, and the form
  // stays while its field is empty.
  const isBegun = useBegunWords(scope, about) !== null
  const [isAsked, setEditing] = useState(false)
  const item = useRef<HTMLLIElement>(null)
  if (isAsked || isBegun) {
    const end = () => {
      // Focus has to move while the item is still in the page, before the form gives way to the
      // plain row. The ref is set, since this runs only from the form inside that item.
      focusNeighbourOf(item.current!)
      setEditing(false)
    }
    const save = (text: string) => {
      end()
      // As long as words are kept, isBegun holds the form open, whatever isAsked says. Clearing
      // them is what lets the row come back.
      keepBegunWords(scope, about, null)
      updateArtifactComment(scope, id, text)
    }
    return (
      <li ref={item} data-editing="">
        <WordsForm
          {...{ scope, about, text }}
          label={translate('common.edit')}
          done={translate('editor.save')}
          onTake={isAsked ? undefined : () => setEditing(true)}
          onDone={save}
          onClose={end}
        />
      </li>
    )
  }
  return (
    <li data-artifact-comment="">
      <p dir="auto">{text}</p>
      <IconButton
        data-size="compact"
        label={translate('common.edit')}
        icon={<PencilIcon size={14} />}
        data-artifact-comment-edit=""
        onClick={() => setEditing(true)}
      />
      <IconButton
        data-size="compact"
        label={translate('review.pending.remove')}
        icon={<CloseIcon size={14} />}
        data-artifact-comment-remove=""
        onClick={({ currentTarget }) => {
          // The item is looked up and focus moved before the removal, as afterwards there is no
          // neighbour to start from.
          focusNeighbourOf(currentTarget.closest('li')!)
          removePendingComments(scope, [id])
        }}
      />
    </li>
  )
}
