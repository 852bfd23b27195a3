/*
 * Draws the code host's symbols as inline SVG, from the icon files of the octicons package. The
 * files are read as text and reduced to their outlines once, when the module loads; the component
 * then looks one up by name and draws it in the colour of the text around it.
 */
import branch from '@primer/octicons/build/svg/git-branch-16.svg?raw'
import merge from '@primer/octicons/build/svg/git-merge-16.svg?raw'
import pullRequest from '@primer/octicons/build/svg/git-pull-request-16.svg?raw'
import closedPullRequest from '@primer/octicons/build/svg/git-pull-request-closed-16.svg?raw'
import draft from '@primer/octicons/build/svg/git-pull-request-draft-16.svg?raw'
import closedIssue from '@primer/octicons/build/svg/issue-closed-16.svg?raw'
import issue from '@primer/octicons/build/svg/issue-opened-16.svg?raw'
import repository from '@primer/octicons/build/svg/repo-16.svg?raw'
import skip from '@primer/octicons/build/svg/skip-16.svg?raw'
import type { ReactNode } from 'react'

/**
 * Keeps the `d` of each path and drops everything else, so a shape that isn't a path would be
 * lost. The space before `d` keeps attributes such as `id="…"` from matching. The viewBox is
 * fixed, so a source has to be a 16 px drawing.
 */
const drawing = (svg: string) => ({
  viewBox: '0 0 16 16',
  paths: [...svg.matchAll(/ d="([^"]+)"/g)].map(([, path]) => path!),
})

/** As people know them from the code host. */
export const CODE_HOST_GLYPHS = {
  'issue-opened': drawing(issue),
  'issue-closed': drawing(closedIssue),
  skip: drawing(skip),
  'git-pull-request': drawing(pullRequest),
  'git-pull-request-draft': drawing(draft),
  'git-pull-request-closed': drawing(closedPullRequest),
  'git-merge': drawing(merge),
  repo: drawing(repository),
  'git-branch': drawing(branch),
}

/**
 * Follows from the table: a new entry there is a new name here.
 */
export type CodeHostGlyphName = keyof typeof CODE_HOST_GLYPHS

interface CodeHostGlyphProps {
  name: CodeHostGlyphName
  /** In px. */
  size?: number
}

/**
 * `size` scales the drawing while the viewBox stays at 16. An outline serves as its own key, so it
 * may not occur twice in one glyph. Screen readers skip it; the words beside it have to say what
 * it means.
 */
export function CodeHostGlyph({ name, size = 16 }: CodeHostGlyphProps): ReactNode {
  const { viewBox, paths } = CODE_HOST_GLYPHS[name]
  return (
    <svg viewBox={viewBox} width={size} height={size} fill="currentColor" focusable="false" aria-hidden="true">
      {paths.map((path) => (
        <path key={path} d={path} />
      ))}
    </svg>
  )
}
