/** One artifact: what it is, how it looks, and what the person says about it. Another one is drawn anew. */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import {
  AddCommentIcon,
  AnnotateIcon,
  CheckIcon,
  CopyIcon,
  DownloadIcon,
  FileCodeIcon,
} from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from '#renderer/panes/artifacts/artifacts.module.css'
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import { textFormatOf } from '#renderer/panes/artifacts/model/kinds.ts'
import { reviewBlocks } from '#renderer/panes/artifacts/review/blocks.ts'
import { CHANGE_REQUEST, ChangeRequest } from '#renderer/panes/artifacts/review/ChangeRequest.tsx'
import { useArtifactComments, useArtifactScope, useBegunWords } from '#renderer/panes/artifacts/review/comments.ts'
import { ReviewBar } from '#renderer/panes/artifacts/review/ReviewBar.tsx'
import { ReviewBlocks } from '#renderer/panes/artifacts/review/ReviewBlocks.tsx'
import { useSaying } from '#renderer/panes/artifacts/review/useSaying.ts'
import { FramedPage, LoadingBody, LookedAt } from './ArtifactBody.tsx'
import { useContent } from './useContent.ts'
import { useWaysOut } from './useWaysOut.ts'

/**
 * How long the check mark stands in place of the copy icon, in milliseconds.
 */
const copiedMs = 1500

interface ArtifactPreviewProps {
  artifact: ArtifactItem
  /** The thread that it is of, if that isn't open: then one looks at it, and says nothing. */
  from?: string | null
  /** Further buttons. */
  children?: ReactNode
}

/**
 * The view, the open section and the live switch are kept here and aren't reset when the artifact
 * changes. Whoever draws this must therefore mount it anew for another artifact, for instance by a
 * key, or the next one would open with the choices of the last.
 */
export function ArtifactPreview({ artifact, from = null, children }: ArtifactPreviewProps): ReactNode {
  const { kind, title, detail, target, editedAt } = artifact
  const file = useContent(artifact, from)
  const ways = useWaysOut(artifact, file, from)
  const open = useSaying()
  // The hook runs in either case, as hooks must be called in the same order on each drawing. Only
  // its result is dropped for another thread, and with it go the request button, the request form
  // and the review bar.
  const saying = from === null ? open : null
  // Comments and begun words are both looked up by this scope, so they belong to the artifact and
  // not to this mounted view.
  const scope = useArtifactScope(artifact)
  const comments = useArtifactComments(scope)

  const [shown, setShown] = useState<'preview' | 'source'>('preview')
  const [isLive, setLive] = useState(false)
  // Nothing sets this back to true, so after a failure the interactive switch stays away until the
  // preview is mounted again.
  const [canLive, setCanLive] = useState(true)
  const [isAsking, setAsking] = useState(false)
  // Words already begun for a change request keep its form open, also when this view has just been
  // mounted and isAsking is still false.
  const hasRequest = Boolean(useBegunWords(scope, CHANGE_REQUEST))
  // The section whose comment field is open, or null for none. It lives here because both the
  // blocks and the toolbar button change it; the button opens section 1, or closes whichever is
  // open.
  const [section, setSection] = useState<number | null>(null)
  const [hasCopied, setCopied] = useState(false)
  useEffect(() => {
    // The timer starts when the flag turns true, and a second copy in the meantime doesn't restart
    // it: copied at 0 and again at 1000 ms, the mark still goes at 1500. The cleanup stops the
    // timer if the preview is taken away first.
    if (!hasCopied) return
    const timer = setTimeout(() => setCopied(false), copiedMs)
    return () => clearTimeout(timer)
  }, [hasCopied])

  // Null has two meanings, not loaded yet or no text at all. Where the difference matters, look at
  // the file itself, as body does.
  const text = file?.kind === 'text' ? file.text : null
  // A file is judged by its path and a kept one by its title, which has the file name's ending.
  // Whatever else has a text is treated as Markdown, which is what the plan is: 'data.json' gives
  // 'json', the plan gives 'markdown'.
  const format = textFormatOf('path' in target ? target.path : 'kept' in target ? title : 'plan.md')
  // Kept between drawings, so that opening a section or pressing a button doesn't cut the text up
  // again.
  const blocks = useMemo(() => (text === null ? [] : reviewBlocks(text, format)), [text, format])
  const isPage = format === 'html' || format === 'svg'
  // There is no block before the text has come, so the button can't open a section that doesn't
  // exist.
  const canComment = from === null && shown === 'preview' && blocks.length > 0

  // Without a date this stays null, and the line under the title then shows the kind alone, with
  // no separator.
  const when = editedAt && formatRelativeTime(editedAt)
  const about = [translate(`artifacts.kind.${kind}`), when && translate('artifacts.edited', { when })]

  // The order of the checks matters. Loading and binary come first, as both have no text either
  // and would otherwise reach LookedAt. The source view comes before the framed page, so that a
  // page's source can be read as well.
  function body(): ReactNode {
    if (!file) return <LoadingBody />
    if (file.kind === 'binary') {
      // If there is no way to open it, the notice gets no action at all, and so no button that
      // does nothing.
      const action = ways.open && { label: translate('artifacts.open'), onPress: ways.open }
      return (
        <Notice announce={false} className={styles.notice} {...(action && { action })}>
          <p>{detail ?? title}</p>
          <p>{translate('artifacts.preview_unavailable')}</p>
        </Notice>
      )
    }
    if (text === null)
      return (
        <div className={`scroll ${styles.looked}`}>
          <LookedAt file={file} title={title} />
        </div>
      )
    if (shown === 'source') {
      return (
        <pre dir="ltr" className={`scroll ${styles.source}`}>
          {text}
        </pre>
      )
    }
    if (isPage) {
      // Both have to change: the first takes the switch away, the second goes back to the still
      // page. Merely leaving a live page changes only the second, so it can be started again.
      const giveUp = () => {
        setCanLive(false)
        setLive(false)
      }
      return <FramedPage {...{ format, title, text, isLive }} onLiveFail={giveUp} onLeave={() => setLive(false)} />
    }
    // An artifact of a thread that isn't open is drawn without review blocks, so it offers no
    // place to comment. Markdown is still rendered; other formats appear as plain text.
    if (from !== null) {
      return (
        <article className={`scroll ${styles.looked}`}>
          {format === 'markdown' ? <MarkdownView text={text} /> : <pre dir="ltr">{text}</pre>}
        </article>
      )
    }
    return (
      <article className={`scroll ${styles.paper}`}>
        <ReviewBlocks
          {...{ blocks, title, scope, comments }}
          isMarkdown={format === 'markdown'}
          open={section}
          onOpen={setSection}
        />
      </article>
    )
  }

  // Copying takes the text if there is one, else the link, else the detail, else the title: a
  // branch with a repository copies the repository. A returned picture has no copy button. The
  // request form shows while it is asked for or has begun words, so closing it with words left in
  // it doesn't hide it. In that state it gets onTake, which marks it as asked for, so that it
  // stays even when its words are deleted.
  return (
    <>
      <header className={styles.title}>
        <h3 className="cut" dir="auto">
          {title}
        </h3>
        <p>{about.filter(Boolean).join(' · ')}</p>
      </header>
      <div className={styles.tools}>
        {text !== null && (
          <SegmentedControl<'preview' | 'source'>
            aria-label={translate('artifacts.view')}
            value={shown}
            options={[
              { value: 'preview', label: translate('artifacts.preview_mode') },
              { value: 'source', label: translate('artifacts.source_mode') },
            ]}
            onValueChange={setShown}
          />
        )}
        {text !== null && format === 'html' && shown === 'preview' && canLive && (
          <Button
            variant="ghost"
            className={styles.dial}
            aria-pressed={isLive}
            data-artifact-interactive-toggle=""
            onClick={() => setLive(!isLive)}
          >
            {translate('artifacts.interactive')}
          </Button>
        )}
        {isLive && shown === 'preview' && (
          <Chip tone="muted" data-artifact-sandbox-badge="">
            {translate('artifacts.sandboxed_offline')}
          </Chip>
        )}
        <span className={styles.space} />
        {canComment && (
          <IconButton
            data-size="compact"
            label={translate('artifacts.add_comment')}
            icon={<AddCommentIcon size={16} />}
            data-artifact-toolbar-comment=""
            onClick={() => setSection(section === null ? 1 : null)}
          />
        )}
        {!('picture' in target) && (
          <IconButton
            data-size="compact"
            label={translate(hasCopied ? 'action.copied' : 'action.copy')}
            icon={hasCopied ? <CheckIcon size={16} /> : <CopyIcon size={16} />}
            onClick={() => setCopied(copyText(text ?? ('url' in target ? target.url : (detail ?? title))))}
          />
        )}
        {ways.edit && (
          <IconButton
            data-size="compact"
            label={translate('pane.editor')}
            icon={<FileCodeIcon size={16} />}
            data-artifact-open-editor=""
            onClick={ways.edit}
          />
        )}
        {ways.save && (
          <IconButton
            data-size="compact"
            label={translate('files.save_copy')}
            icon={<DownloadIcon size={16} />}
            data-artifact-save-copy=""
            onClick={ways.save}
          />
        )}
        {saying && (
          <IconButton
            data-size="compact"
            label={translate('artifacts.request_changes')}
            icon={<AnnotateIcon size={16} />}
            data-artifact-request-changes=""
            aria-expanded={isAsking || hasRequest}
            onClick={() => setAsking(!isAsking)}
          />
        )}
        {children}
      </div>
      {(isAsking || hasRequest) && saying && (
        <ChangeRequest
          {...{ artifact, saying }}
          onTake={isAsking ? undefined : () => setAsking(true)}
          onClose={() => setAsking(false)}
        />
      )}
      {body()}
      {saying && <ReviewBar {...{ title, scope, comments, saying }} />}
    </>
  )
}
