/** Marks and grounds: what has no states of its own. */
import type { ReactNode } from 'react'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ResizableGroup, ResizablePanel, ResizeHandle } from '#renderer/kit/layout/panels/Resizable.tsx'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Meter } from '#renderer/kit/slider/Meter.tsx'
import { Avatar, AvatarStack } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { Surface } from '#renderer/kit/styled/Surface.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { VUZEZ_CHARACTER_COLORS } from '#renderer/vuzez/look/colour.ts'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import styles from './gallery.module.css'
import { Block, Row, Wall } from './pieces.tsx'
import { GALLERY_CREATURE_SIGNALS, GALLERY_PROVIDERS, people, shortcuts, type Theme } from './samples.ts'

/**
 * Each pair joins the state that StatusLine knows to the key of its text. The spellings differ, as
 * in needs-you and state.needs_you, so one can't be made from the other by a prefix alone. The
 * const keeps the keys literal.
 */
const stateWords = [
  ['needs-you', 'state.needs_you'],
  ['blocked', 'state.blocked'],
  ['ready', 'state.ready'],
  ['running', 'state.running'],
  ['resting', 'state.resting'],
  ['asleep', 'state.asleep'],
] as const

const surfaces = ['glass', 'sheet', 'card'] as const
/**
 * Counts from 1 to 14, as at begins with 0. The numbers are only React keys: the list does its own
 * numbering, and each line has the same text.
 */
const lineNumbers = Array.from({ length: 14 }, (_, at) => at + 1)

/** All begin anew with the theme, and when they are to hold still: what is celebrated is soon over. */
function Creatures({ theme }: { theme: Theme }) {
  // Part of the key below, so a change of this value rebuilds the creatures just as a change of
  // theme does.
  const still = useVuzezStillOrReducedMotion()
  // A new key makes React throw the whole group away and build it again, say on going from "dark
  // false" to "light false". Without it the pets would stay mounted and go on from where they
  // were. The three small sizes are keys too and have to differ.
  return (
    <div key={`${theme} ${still}`} className={styles.creatures}>
      {Object.entries(GALLERY_CREATURE_SIGNALS).map(([name, signal]) => (
        <div key={name} data-gallery-vuzez={name}>
          <Row>
            {[22, 18, 52].map((size) => (
              <DotPet key={size} size={size} signal={signal} decorative />
            ))}
          </Row>
          <DotPet size={176} signal={signal} decorative />
          <p className={styles.caption}>{name}</p>
        </div>
      ))}
    </div>
  )
}

/**
 * Drawn once for each size, so the names have to be unique only within a row. The service is
 * looked up from the name, not stored beside it.
 */
const Providers = ({ size }: { size: number }) => (
  <Row>
    {GALLERY_PROVIDERS.map((name) => (
      <BrandMark key={name} name={name} service={brandKeyFor(name)} kind="model" size={size} labelled />
    ))}
  </Row>
)

/**
 * The left panel starts at half and the right one, without a default, takes what remains. As
 * neither may go below 20%, the handle can move the left one between 20% and 80%. The left text
 * sits in a ScrollArea, so both kit parts are seen working together.
 */
const SplitBox = () => (
  <div className={styles.split}>
    <ResizableGroup orientation="horizontal">
      <ResizablePanel id="a" defaultSize="50%" minSize="20%">
        <ScrollArea viewportLabel="ScrollArea" className={styles.filling}>
          <ol className={styles.lines}>
            {lineNumbers.map((number) => (
              <li key={number}>{translate('starter.explain')}</li>
            ))}
          </ol>
        </ScrollArea>
      </ResizablePanel>
      <ResizeHandle label={translate('layout.resize_panel')} />
      <ResizablePanel id="b" minSize="20%">
        <p className={styles.lines}>{translate('gallery.sample.hint')}</p>
      </ResizablePanel>
    </ResizableGroup>
  </div>
)

/**
 * Gives back an array instead of one element, which is why each row needs its size as a key. Each
 * row goes through all the character colours, so a new colour shows up in the three sizes by
 * itself.
 */
const Likenesses = () =>
  [64, 32, 16].map((size) => (
    <Row key={size}>
      {VUZEZ_CHARACTER_COLORS.map(({ id }) => (
        <VuzezMark key={id} size={size} color={id} />
      ))}
    </Row>
  ))

/**
 * Of all these blocks only the creatures are handed the theme. The others get no theme from here.
 * A meter's value and its valueText are given separately and have to be changed together, and the
 * danger tone at 96 is set by hand, not worked out from the value. The shortcuts and people serve
 * as their own keys, so neither list may repeat an entry.
 */
export const StaticBlocks = ({ theme }: { theme: Theme }): ReactNode => (
  <Wall>
    <Block name="StatusMark">
      <div className={styles.thirds}>
        {stateWords.map(([state, word]) => (
          <StatusLine key={state} state={state} word={translate(word)} />
        ))}
      </div>
    </Block>
    <Block name="DotPet" caption="DotPet · mark 22, sidebar 18, on screen 52, full view" wide>
      <Creatures theme={theme} />
    </Block>
    <Block name="VuzezMark" wide>
      <Likenesses />
    </Block>
    <Block name="Meter">
      <Meter label={translate('overview.context')} value={34} valueText="34%" />
      <Meter label={translate('overview.context')} value={96} valueText="96%" tone="danger" />
    </Block>
    <Block name="Kbd" caption="Kbd · Avatar">
      <Row>
        {shortcuts.map((keys) => (
          <kbd key={keys} className="key" data-cap="">
            {keys}
          </kbd>
        ))}
        <AvatarStack label={people.join(', ')}>
          {people.map((name) => (
            <Avatar key={name} name={name} />
          ))}
        </AvatarStack>
      </Row>
    </Block>
    <Block name="ServiceMark" caption="ServiceMark · providers">
      <Providers size={16} />
      <Providers size={24} />
    </Block>
    <Block name="Surface">
      <div className={styles.thirds}>
        {surfaces.map((surface) => (
          <Surface key={surface} surface={surface} className={styles.swatch}>
            {surface}
          </Surface>
        ))}
      </div>
    </Block>
    <Block name="ScrollArea" caption="ScrollArea · Resizable" wide>
      <SplitBox />
    </Block>
  </Wall>
)
