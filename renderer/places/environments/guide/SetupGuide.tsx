/** Proposes commands for the setup script. They run in no other way than with the script. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { asAccount } from '#renderer/foundation/cloud/call.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { Repository } from '#renderer/places/environments/editor/form.ts'
import { FormBlock, Hint } from '#renderer/places/environments/sheet/FormBlock.tsx'
import styles from './guide.module.css'
import { loadProposal, setupBlock, type SetupProposal } from './proposal.ts'

/**
 * `repositories` are those in the form, and an empty list keeps the guide closed whatever
 * `startsOpen` says.
 */
interface SetupGuideProps {
  repositories: readonly Repository[]
  /** It was asked for by whoever has opened the form. */
  startsOpen: boolean
  /**
   * Gets one block of shell text for each ticked command, in the order of the proposal's list.
   */
  onAdd(blocks: string[]): void
}

/**
 * Shows a button until it is pressed, then one proposal per repository. The key holds repo and
 * branch, so choosing another branch mounts a new `Proposal` that loads afresh instead of showing
 * the old branch's commands.
 */
export function SetupGuide({ repositories, startsOpen, onAdd }: SetupGuideProps): ReactNode {
  const [isOpen, setOpen] = useState(startsOpen)
  // `isOpen` stays true when the last repository is removed. The disabled button shows meanwhile,
  // and proposals come back by themselves with the next repository.
  const isShown = isOpen && repositories.length > 0
  return (
    <FormBlock title={translate('setup.guide.title')} line={translate('setup.guide.intro')}>
      {isShown ? (
        repositories.map((one) => (
          <Proposal key={`${one.repo}@${one.branch}`} repository={one} all={repositories} onAdd={onAdd} />
        ))
      ) : (
        <Button disabled={repositories.length === 0} onClick={() => setOpen(true)} data-setup-guide="">
          {translate('setup.guide.request')}
        </Button>
      )}
    </FormBlock>
  )
}

interface ProposalProps extends Pick<SetupGuideProps, 'onAdd'> {
  repository: Repository
  /**
   * Goes into each request as the whole selection, next to the one repository that is asked about.
   */
  all: readonly Repository[]
}

/**
 * Loads on mount and whenever the person changes. A change in `all` alone loads nothing, but `add`
 * reads with the current `all` and so notices if the proposal has become another.
 */
function Proposal({ repository, all, onAdd }: ProposalProps) {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // React calls `latest` once, as the initial-state function, so `load`, `add` and the cleanup
  // share one counter. Each `begin()` makes the checks handed out before it answer false.
  const [begin] = useState(latest)
  // Null means still loading, which is why an unreadable proposal needs the separate value
  // 'failed'.
  const [proposal, setProposal] = useState<SetupProposal | 'failed' | null>(null)
  // Positions in `proposal.commands`. They mean nothing for another proposal, so they are cleared
  // whenever one is loaded.
  const [chosen, choose] = useState<readonly number[]>([])
  const [isChecking, setChecking] = useState(false)
  const { repo, branch } = repository
  /** The form that the person goes on writing in while the repository is looked at. */
  const give = useRef(onAdd)
  // Without a dependency list this runs after every render, so `add` reaches the newest `onAdd`
  // after its wait and not the one from the render of the click.
  useEffect(() => {
    give.current = onAdd
  })

  // With nobody signed in no request leaves; the null ends as 'failed' in `load`.
  const read = () => (person ? loadProposal(asAccount(api, person), repository, all) : Promise.resolve(null))
  async function load() {
    const isLatest = begin()
    setProposal(null)
    choose([])
    const told = await read()
    if (isLatest()) setProposal(told ?? 'failed')
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each repository and person
  useEffect(() => {
    void load()
    // Leaving, or a change of person, makes any answer still under way stale, so it can't set
    // state for the wrong account.
    return () => void begin()
  }, [person])

  /** As long as it was looked at, the repository may have changed: then the person looks again. */
  async function add() {
    if (!proposal || proposal === 'failed') return
    const isLatest = begin()
    setChecking(true)
    const now = await read()
    if (!isLatest()) return
    setChecking(false)
    choose([])
    // Compares the whole proposal as text: another commit or a changed warning is enough to stop.
    // A failed read gives null, which differs too, so nothing is added.
    if (JSON.stringify(now) !== JSON.stringify(proposal)) return setProposal('failed')
    // Ticks are kept in the order of clicking: 10 then 2 becomes 2, 10. Without the comparing
    // function, sort would go by text and put 10 first. `chosen` is still the list from the
    // click's render, so clearing the state above doesn't empty it.
    give.current([...chosen].sort((a, b) => a - b).map((index) => setupBlock(proposal, index)))
  }

  return (
    <section className={styles.proposal}>
      <h4>{translate('common.pair', { a: repo, b: branch ?? translate('setup.guide.default_ref') })}</h4>
      {proposal === null && (
        <p role="status">
          <StatusLine state="running" word={translate('setup.guide.loading')} />
        </p>
      )}
      {proposal === 'failed' && (
        <div role="alert" className={styles.failed}>
          {translate('setup.guide.failed')}
          <Button variant="ghost" data-size="compact" onClick={() => void load()}>
            {translate('setup.guide.retry')}
          </Button>
        </div>
      )}
      {proposal && proposal !== 'failed' && (
        <>
          <Hint>{[proposal.branch, proposal.commitSha.slice(0, 7), proposal.checkoutPath].join(' · ')}</Hint>
          {proposal.warnings.map((warning) => (
            <Hint key={warning}>{warning}</Hint>
          ))}
          <ul>
            {proposal.commands.map(({ phase, label, command, source }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
              <li key={index}>
                <Checkbox
                  label={label}
                  description={
                    <>
                      <code>{spelledOut(command)}</code>
                      {[translate(`setup.guide.${phase}`), translate('setup.guide.not_run'), source].join(' · ')}
                    </>
                  }
                  checked={chosen.includes(index)}
                  onCheckedChange={(on) => choose([...chosen.filter((one) => one !== index), ...(on ? [index] : [])])}
                />
              </li>
            ))}
          </ul>
          <Button loading={isChecking} disabled={chosen.length === 0} onClick={() => void add()} data-setup-add="">
            {translate('setup.guide.add')}
          </Button>
        </>
      )}
    </section>
  )
}
