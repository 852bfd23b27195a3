/*
 * Draws a sequence diagram from places already worked out in the model. SVG paints in document
 * order, so the frames of groups come first, then the lifelines, then notes and messages on top. A
 * participant's x is its centre, and messages run between two such positions. Offsets written
 * here, such as the 20 above the upper heads, have to fit the space that the model leaves.
 */
import type { ReactNode } from 'react'
import { messageText } from '#renderer/content/mermaid/layout/layoutSequence.ts'
import type { Group, PlacedMessage, PlacedNote, SequenceDiagram } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'
import { markerUrl } from './Markers.tsx'
import { drawTextLines, Rect, Words } from './pieces.tsx'

/**
 * The groups must arrive with inner ones before outer ones. The reversal makes a copy, so the
 * model's own array keeps its order for the next render.
 */
export const drawSequence = (diagram: SequenceDiagram, prefix: string): ReactNode => (
  <>
    {/* The outer ones first: they lie below. */}
    {diagram.groups.toReversed().map((group, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <Block key={at} group={group} />
    ))}
    {diagram.participants.map((participant) => (
      <Lifeline key={participant.id} diagram={diagram} participant={participant} />
    ))}
    {diagram.events.map((event, at) =>
      event.kind === 'note' ? (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <NoteBox key={at} note={event} />
      ) : (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <Arrow key={at} message={event} prefix={prefix} />
      ),
    )}
  </>
)

/**
 * Each section opens with a line across the frame at its own y. That y is also the React key, so
 * two sections of one group must not share it.
 */
const Block = ({ group }: { group: Group }): ReactNode => (
  <g>
    <Rect box={group} rx={8} as={styles.subgraph} />
    <Words x={group.x + 10} y={group.y + 15} as={styles.subgraphTitle} from="start">
      {group.label}
    </Words>
    {group.sections.map(({ label, y }) => (
      <g key={y}>
        <path d={`M ${group.x} ${y} h ${group.w}`} className={styles.lifeline} />
        <Words x={group.x + 10} y={y + 15} as={styles.subgraphTitle} from="start">
          {label}
        </Words>
      </g>
    ))}
  </g>
)

interface LifelineProps {
  diagram: SequenceDiagram
  participant: SequenceDiagram['participants'][number]
}

/**
 * Puts the participant at both ends of its line, as a box or as an actor. With x 100 and w 80 the
 * box spans 60 to 140.
 */
function Lifeline({ diagram, participant }: LifelineProps): ReactNode {
  const { headerHeight, lifelineTop, lifelineBottom } = diagram
  const { actor, label, x, w } = participant
  const head = (top: number) => (
    <>
      <Rect box={{ x: x - w / 2, y: top, w, h: headerHeight }} rx={8} as={styles.nodeShape} />
      <Words x={x} y={top + headerHeight / 2} as={styles.nodeText} isCentral>
        {label}
      </Words>
    </>
  )
  return (
    <g>
      <path d={`M ${x} ${lifelineTop} V ${lifelineBottom}`} className={styles.lifeline} />
      {actor ? drawActor(x, 20, label) : head(20)}
      {actor ? drawActor(x, lifelineBottom + 6, label) : head(lifelineBottom)}
    </g>
  )
}

/**
 * Everything hangs from top: the head ends at 17.5, where the body begins, the body ends at 29,
 * the feet stand at 37 and the name's baseline is at 49.
 */
const drawActor = (cx: number, top: number, name: string): ReactNode => (
  <>
    <g className={styles.actorStroke}>
      <circle cx={cx} cy={top + 11} r={6.5} />
      <path
        d={`M ${cx} ${top + 17.5} V ${top + 29} M ${cx - 9} ${top + 22} h 18 M ${cx - 7} ${top + 37} l 7 -8 l 7 8`}
      />
    </g>
    <Words x={cx} y={top + 49} as={styles.nodeText}>
      {name}
    </Words>
  </>
)

const NoteBox = ({ note }: { note: PlacedNote }): ReactNode => (
  <g>
    <Rect box={note} rx={6} as={styles.noteBox} />
    {drawTextLines(note.lines, note.x + note.w / 2, note.y + note.h / 2, styles.noteText)}
  </g>
)

function Arrow({ message, prefix }: { message: PlacedMessage; prefix: string }): ReactNode {
  const { fromX, toX, y, selfLoop, dashed, arrow, both } = message
  // The direction of the message, which keeps a gap of 3 on the near side of the target: from 100
  // to 300 the line ends at 297, from 300 to 100 at 103.
  const sign = toX >= fromX ? 1 : -1
  const end = toX - 3 * sign
  // Only a message to another participant gets the cross in place of the arrowhead; one to itself
  // keeps its arrowhead.
  const isLost = arrow === 'cross' && !selfLoop
  const text = messageText(message)
  // A message to itself is a hook 34 wide and 24 high with its text to the right, and other texts
  // stand above the middle of the line. The cross is 8 by 8 and centred on the line's end.
  return (
    <g>
      <path
        d={
          selfLoop
            ? `M ${fromX} ${y} L ${fromX + 34} ${y} L ${fromX + 34} ${y + 24} L ${fromX + 2} ${y + 24}`
            : `M ${fromX + (both ? 3 * sign : 0)} ${y} L ${end} ${y}`
        }
        className={styles.edgePath}
        strokeWidth={1.5}
        strokeDasharray={dashed ? '5 4' : undefined}
        markerStart={both ? markerUrl(prefix, 'arrow', 'start') : undefined}
        markerEnd={isLost ? undefined : markerUrl(prefix, 'arrow', 'end')}
      />
      {isLost && <path d={`M ${end - 4} ${y - 4} l 8 8 m 0 -8 l -8 8`} className={styles.crossStroke} />}
      {text && selfLoop && (
        <Words x={fromX + 42} y={y + 12} as={styles.edgeLabel} from="start" isCentral>
          {text}
        </Words>
      )}
      {text && !selfLoop && (
        <Words x={(fromX + toX) / 2} y={y - 8} as={styles.edgeLabel}>
          {text}
        </Words>
      )}
    </g>
  )
}
