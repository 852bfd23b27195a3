/*
 * Shows Mermaid code as a card with a toolbar above either the drawing or the source. The code is
 * parsed into a model; where that fails the model is null, the view switch and zoom are left out,
 * and the source appears with a note. View and zoom are held by the outer component, so they
 * outlast a change of code. The canvas scales the drawing through the size of its svg and adds a
 * list of sentences for those who can't see it.
 */
import { memo, type ReactNode, useId, useMemo, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { CheckIcon, CopyIcon, MinusIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { describeDiagram } from './describe.ts'
import { drawDiagramBody } from './draw/drawDiagramBody.tsx'
import drawing from './draw/drawing.module.css'
import { Markers } from './draw/Markers.tsx'
import styles from './mermaid.module.css'
import type { MermaidModel } from './model.ts'
import { parseMermaid } from './parse/parseMermaid.ts'

/**
 * In percent. Both limits lie a whole number of steps from the usual value, so stepping back from
 * either one meets 100 again.
 */
const zooms = { least: 50, most: 200, step: 25, usual: 100 }

type View = 'diagram' | 'source'

/** A diagram, drawn; or its source, where not all of it could be drawn. */
export const MermaidDiagram = memo(function MermaidDiagram({ code }: { code: string }): ReactNode {
  useLocale()
  const [view, setView] = useState<View>('diagram')
  const [zoom, setZoom] = useState(zooms.usual)
  // Besides saving work, this keeps the same model object while only view or zoom change, which
  // the memo of Drawing depends on.
  const result = useMemo(() => parseMermaid(code), [code])
  const model = result.ok ? result.diagram : null
  // A failed parse does not touch the chosen view, so a reader who was looking at the diagram sees
  // it again as soon as the code parses.
  const isDrawn = model !== null && view === 'diagram'

  return (
    <figure
      className={joinClasses('card', styles.diagram)}
      data-mermaid-diagram="true"
      data-mermaid-kind={model?.kind ?? 'fallback'}
    >
      <div className={styles.toolbar}>
        <span className={styles.name}>{translate('markdown.mermaid.name')}</span>
        <span>{model?.kind ?? translate('markdown.mermaid.source')}</span>
        <span className="space" />
        {model && <ViewSwitch view={view} onChange={setView} />}
        {isDrawn && <Zoom zoom={zoom} onChange={setZoom} />}
        <CopyButton code={code} />
      </div>
      {isDrawn ? <Canvas model={model} zoom={zoom} /> : <Source code={code} isRefused={!model} />}
    </figure>
  )
})

const ViewSwitch = ({ view, onChange }: { view: View; onChange(view: View): void }): ReactNode => (
  <SegmentedControl
    className={styles.quiet}
    aria-label={translate('markdown.mermaid.view')}
    value={view}
    onValueChange={onChange}
    options={[
      { value: 'diagram', label: translate('markdown.mermaid.diagram'), marks: { 'data-mermaid-mode': 'diagram' } },
      { value: 'source', label: translate('markdown.mermaid.source'), marks: { 'data-mermaid-mode': 'source' } },
    ]}
  />
)

/**
 * Holds no state: each button hands the next value to the parent. The limits are applied twice, by
 * disabling the button and by clamping the value. From 100, two steps down give 50 and disable the
 * minus button, which can still hold focus.
 */
const Zoom = ({ zoom, onChange }: { zoom: number; onChange(zoom: number): void }): ReactNode => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
  <div role="group" className={joinClasses(styles.zoom, styles.quiet)} aria-label={translate('markdown.mermaid.zoom')}>
    <IconButton
      label={translate('markdown.mermaid.zoom_out')}
      icon={<MinusIcon size={12} />}
      data-size="compact"
      data-mermaid-zoom-out=""
      disabled={zoom <= zooms.least}
      focusableWhenDisabled
      onClick={() => onChange(Math.max(zooms.least, zoom - zooms.step))}
    />
    <button
      type="button"
      aria-label={`${translate('markdown.mermaid.zoom_reset')}, ${zoom}%`}
      data-mermaid-zoom-reset=""
      onClick={() => onChange(zooms.usual)}
    >
      {zoom}%
    </button>
    <IconButton
      label={translate('markdown.mermaid.zoom_in')}
      icon={<PlusIcon size={12} />}
      data-size="compact"
      data-mermaid-zoom-in=""
      disabled={zoom >= zooms.most}
      focusableWhenDisabled
      onClick={() => onChange(Math.min(zooms.most, zoom + zooms.step))}
    />
  </div>
)

/**
 * Copies the code as it was given, with the final line break that the source view trims.
 */
function CopyButton({ code }: { code: string }): ReactNode {
  const { copiedAny: isCopied, copy } = useCopied(code)
  return (
    <Button
      variant="ghost"
      icon={isCopied ? <CheckIcon size={13} /> : <CopyIcon size={13} />}
      data-size="compact"
      data-mermaid-copy=""
      data-copied={isCopied ? '' : undefined}
      onClick={copy}
    >
      {translate(isCopied ? 'action.copied' : 'action.copy')}
    </Button>
  )
}

/** Drawn anew for another source only: its size changes outside of it. */
const Drawing = memo(function Drawing({ model, prefix }: { model: MermaidModel; prefix: string }): ReactNode {
  // Markers and edges must get the same prefix, since the edges refer to the markers by ids built
  // from it.
  return (
    <>
      <Markers prefix={prefix} />
      {drawDiagramBody(model, prefix)}
    </>
  )
})

/**
 * The viewBox keeps the model's own units, and only the outer width and height follow the zoom: a
 * model 264 wide is shown 396 wide at 150%. To a screen reader the svg is one image with one
 * label, so its content is told by the unseen list after it.
 */
function Canvas({ model, zoom }: { model: MermaidModel; zoom: number }): ReactNode {
  // React's ids can contain characters such as colons. Only word characters and hyphens stay, so
  // that the prefix can stand unquoted in a url(#...) reference.
  const prefix = `mmd-${useId().replace(/[^\w-]/g, '')}`
  const label = translate('markdown.mermaid.aria', { kind: model.kind })
  const { width, height } = model
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls */}
      <div className={styles.canvas} data-mermaid-canvas="" data-ring="inside" tabIndex={0}>
        <svg
          role="img"
          className={drawing.drawing}
          aria-label={label}
          viewBox={`0 0 ${width} ${height}`}
          width={Math.round((width * zoom) / 100)}
          height={Math.round((height * zoom) / 100)}
        >
          <title>{label}</title>
          <Drawing model={model} prefix={prefix} />
        </svg>
      </div>
      <ul className={joinClasses(classes.unseen, styles.words)}>
        {describeDiagram(model).map((line, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change
          <li key={at}>{line}</li>
        ))}
      </ul>
    </>
  )
}

/**
 * The note appears only when the code could not be parsed, not when the reader chose the source.
 * One final line break is removed so that no empty line is left at the end; further ones stay.
 */
const Source = ({ code, isRefused }: { code: string; isRefused: boolean }): ReactNode => (
  <div data-mermaid-source="">
    {isRefused && (
      <p role="status" className={styles.note}>
        {translate('markdown.mermaid.fallback_note')}
      </p>
    )}
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls */}
    <pre className={styles.source} data-ring="inside" tabIndex={0}>
      <code>{code.replace(/\r?\n$/, '')}</code>
    </pre>
  </div>
)
