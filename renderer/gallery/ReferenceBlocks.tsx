/** What names another thing or leads to it, and the text that such things stand in. */
import type { ReactNode } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import * as icons from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { ArtifactCard, ArtifactCardSkeleton, MakeTile } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import { ExternalLink, InternalLink } from '#renderer/kit/styled/references/Links.tsx'
import {
  CheckStatusLine,
  IssueChip,
  PullRequestChip,
  RepositoryChip,
} from '#renderer/kit/styled/references/ReferenceChips.tsx'
import styles from './gallery.module.css'
import { Block, Row } from './pieces.tsx'
import { doNothing } from './samples.ts'

/**
 * The order decides the numbers on the chips, as each gets 140 plus its place: draft 140, open
 * 141, merged 142, closed 143. The words also serve as the chip's visible state and as React keys,
 * so none may appear twice.
 */
const pullRequestStates = ['draft', 'open', 'merged', 'closed'] as const
/**
 * A plain list of strings, unlike the states above: the compiler won't notice a misspelt tone.
 */
const glyphTones = ['accent', 'live', 'attention', 'violet', 'rose']

/** Looks like a link, and leads nowhere. */
const nowhere = { href: 'https://code.example/tidepool', onOpen: doNothing }

/**
 * One report for both the grid and the list card, so that only the layout differs between them.
 * The const keeps kind a literal instead of any string.
 */
const report = { kind: 'report', kindWord: 'Report', title: 'Why uploads start over', meta: '12 minutes ago' } as const

/**
 * Holds one of each thing worth seeing in a reply: a heading, bold text, inline code, a fenced
 * block and a note. The lines start at the margin because indentation would become part of the
 * text, and four spaces would turn a line into code. Backticks are escaped, or they would end the
 * template.
 */
const reply = `### Why it starts over

The server keeps **whole chunks** only, and \`resume()\` never asks which it has.

\`\`\`ts
const { offset } = await session.probe(token)
return send(file, { from: offset })
\`\`\`

> [!NOTE]
> Files under one chunk are sent again as a whole.`

/**
 * Blocks of samples without any state of their own: whatever can be opened or started gets
 * doNothing, so a click leaves the gallery as it was. The icons aren't listed by hand.
 * Object.entries walks over all that the icons module exports, so a new icon turns up by itself,
 * and each export has to be a component that can be drawn without props. The wrapping span gives
 * each icon its export name, for screen readers and as a tooltip.
 */
export const ReferenceBlocks = (): ReactNode => (
  <>
    <Block name="Chip" caption="Chip · tones · GlyphMark">
      <Row>
        <Chip>Draft</Chip>
        <Chip tone="muted">Read only</Chip>
        <Chip tone="accent">New</Chip>
        <Chip tone="mono">a41f0c2</Chip>
      </Row>
      <Row>
        {glyphTones.map((tone) => (
          <GlyphMark key={tone} tone={tone} icon={<icons.PluginsIcon />} />
        ))}
      </Row>
    </Block>
    <Block name="ReferenceChips">
      <Row>
        {pullRequestStates.map((state, at) => (
          <PullRequestChip key={state} {...nowhere} state={state} stateWord={state} number={140 + at} />
        ))}
        <IssueChip {...nowhere} repo="tidepool" state="open" number={98} />
        <RepositoryChip {...nowhere} repo="tidepool" branch="main" />
      </Row>
    </Block>
    <Block name="Links" caption="Links · CheckStatusLine">
      <Row>
        <ExternalLink {...nowhere}>The repository</ExternalLink>
        <InternalLink href="#/gallery" onOpen={doNothing}>
          This page
        </InternalLink>
      </Row>
      <Row>
        <CheckStatusLine state="passed" word="Lint" />
        <CheckStatusLine state="running" word="Tests" />
        <CheckStatusLine state="blocked" word="Build" />
      </Row>
    </Block>
    <Block name="ArtifactCard" caption="ArtifactCard · grid, list, loading · MakeTile" wide>
      <div className={styles.thirds}>
        <ArtifactCard {...report} onOpen={doNothing} />
        <ArtifactCardSkeleton />
        <div className={styles.block}>
          <ArtifactCard {...report} layout="list" onOpen={doNothing} />
          <ArtifactCardSkeleton layout="list" />
          <MakeTile title="Write a report" description="From what a session found." onStart={doNothing} />
        </div>
      </div>
    </Block>
    <Block name="MarkdownView" caption="MarkdownView · CodeBlock" wide>
      <div className={styles.reading}>
        <MarkdownView text={reply} size="reading" />
      </div>
    </Block>
    <Block name="Icons" wide>
      <Row>
        {Object.entries(icons).map(([name, Icon]) => (
          <span key={name} role="img" aria-label={name} title={name} className={styles.icon}>
            <Icon />
          </span>
        ))}
      </Row>
    </Block>
  </>
)
