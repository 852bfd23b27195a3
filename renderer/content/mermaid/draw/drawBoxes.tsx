/*
 * Draws class and entity diagrams as titled boxes above their edges, which are drawn first so that
 * the boxes cover them. Places and sizes come with the model, and this code adds only the offsets
 * of texts inside a box. Its row heights, 18 for members and 20 for attributes, therefore have to
 * agree with the box heights in the model.
 */
import type { ReactNode } from 'react'
import type { Box, MermaidModel } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'
import { drawEdges, Rect, Words } from './pieces.tsx'

/**
 * Picks the model whose kind is the given name, so each function accepts only its own diagram.
 */
type Kind<Name> = Extract<MermaidModel, { kind: Name }>

/**
 * What remains after the named fields is the box itself. Methods start below the header and the
 * whole block of fields.
 */
export const drawClassDiagram = ({ classes, edges }: Kind<'class'>, prefix: string): ReactNode => (
  <>
    {drawEdges(edges, prefix)}
    {classes.map(({ id, name, stereotype, fields, methods, headerH, fieldsH, ...box }) => (
      <TitledBox key={id} box={box} headerH={headerH} name={name} above={stereotype}>
        <Members box={box} top={box.y + headerH} texts={fields} />
        <Members box={box} top={box.y + headerH + fieldsH} texts={methods} />
      </TitledBox>
    ))}
  </>
)

export const drawErDiagram = ({ entities, edges }: Kind<'er'>, prefix: string): ReactNode => (
  <>
    {drawEdges(edges, prefix)}
    {entities.map(({ id, name, attributes, headerH, ...box }) => (
      <TitledBox key={id} box={box} headerH={headerH} name={name}>
        {attributes.length > 0 && <Divider box={box} y={box.y + headerH} />}
        {attributes.map((each, at) => {
          // With a box at 0 and a header of 30, the rows stand at 47, 67 and 87.
          const y = box.y + headerH + 17 + 20 * at
          // The name starts 46 after the type, or later if the type is long: 12 characters take 12
          // * 7 + 8 = 92. This is worked out row by row, so names need not line up.
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: they never change
            <g key={at}>
              <Words x={box.x + 10} y={y} as={styles.erType} from="start">
                {each.type}
              </Words>
              <Words x={box.x + 10 + Math.max(46, each.type.length * 7 + 8)} y={y} as={styles.memberText} from="start">
                {each.name}
              </Words>
              {each.key && (
                <Words x={box.x + box.w - 10} y={y} as={styles.erKey} from="end">
                  {each.key}
                </Words>
              )}
            </g>
          )
        })}
      </TitledBox>
    ))}
  </>
)

interface TitledBoxProps {
  box: Box
  headerH: number
  name: string
  /** What kind of class it is. */
  above?: string | null
  children: ReactNode
}

/**
 * With a line above, the name moves down to a fixed 30 and the header must have room for both;
 * otherwise it is centred in the header. The children come last, or the rectangles would cover
 * them.
 */
function TitledBox({ box, headerH, name, above, children }: TitledBoxProps): ReactNode {
  const cx = box.x + box.w / 2
  return (
    <g>
      <Rect box={box} rx={8} as={styles.nodeShape} />
      <Rect box={{ ...box, h: headerH }} rx={8} as={styles.boxHeader} />
      {above && (
        <Words x={cx} y={box.y + 14} as={styles.stereotype}>
          «{above}»
        </Words>
      )}
      <Words x={cx} y={box.y + (above ? 30 : headerH / 2)} as={styles.boxTitle} isCentral={!above}>
        {name}
      </Words>
      {children}
    </g>
  )
}

/**
 * Without texts this is false, which React renders as nothing, so an empty section has no divider
 * either.
 */
const Members = ({ box, top, texts }: { box: Box; top: number; texts: readonly string[] }): ReactNode =>
  texts.length > 0 && (
    <>
      <Divider box={box} y={top} />
      {texts.map((text, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <Words key={at} x={box.x + 12} y={top + 17 + 18 * at} as={styles.memberText} from="start">
          {text}
        </Words>
      ))}
    </>
  )

const Divider = ({ box, y }: { box: Box; y: number }): ReactNode => (
  <path d={`M ${box.x} ${y} h ${box.w}`} className={styles.divider} />
)
