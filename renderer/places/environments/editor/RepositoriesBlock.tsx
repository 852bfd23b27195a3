/*
 * Shows an environment's repositories as chips and opens a row for adding another. The list
 * belongs to the caller: adding and removing pass a whole new array to `onChange`, while only the
 * open or closed state of the row is kept here. The row reads its text into a repository on each
 * render and hands it up once it is valid.
 */
import { type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { isRepository } from '#core/records/environments.ts'
import { listRepositoryChoices } from '#renderer/foundation/cloud/repositories.ts'
import { asAccount } from '#renderer/foundation/cloud/call.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { CloseIcon, GitBranchIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { FormBlock } from '#renderer/places/environments/sheet/FormBlock.tsx'
import styles from '#renderer/places/environments/sheet/sheet.module.css'
import { readRepository, type Repository } from './form.ts'
import { rowKeys } from './rowKeys.ts'
import { useOpenRow } from './useOpenRow.ts'

interface RepositoriesBlockProps {
  repositories: readonly Repository[]
  onChange(repositories: Repository[]): void
}

export function RepositoriesBlock({ repositories, onChange }: RepositoriesBlockProps): ReactNode {
  const [isAdding, setAdding] = useState(false)
  const add = useRef<HTMLButtonElement>(null)
  /** Whatever had the focus is gone. */
  const focusAdd = () => requestAnimationFrame(() => add.current?.focus())
  // The add button isn't rendered while the row is open, so its ref is empty until React has put
  // it back. That is why the focus follows a frame later.
  function close() {
    setAdding(false)
    focusAdd()
  }
  return (
    <FormBlock title={translate('environments.repositories')}>
      <div className={styles.chips}>
        {repositories.map(({ repo, branch }) => (
          <Chip key={`${repo}@${branch}`} icon={<GitBranchIcon size={12} />} data-environment-repo={repo}>
            <span className="cut">{[repo, branch].filter(Boolean).join(' · ')}</span>
            <IconButton
              label={translate('environments.remove', { name: repo })}
              icon={<CloseIcon size={12} />}
              className={styles.remove}
              onClick={() => {
                // Goes by the name alone, whatever the branch, as the check on adding does.
                onChange(repositories.filter((one) => one.repo !== repo))
                focusAdd()
              }}
            />
          </Chip>
        ))}
        {!isAdding && (
          <Button ref={add} data-size="compact" onClick={() => setAdding(true)} data-environment-add-repo="">
            {translate('environments.add')}
          </Button>
        )}
      </div>
      {isAdding && (
        <AddRepository
          onClose={close}
          onAdd={(added, hasLeft) => {
            // A repository already listed is not added again, not even with another branch: the
            // list stays as it is and the row closes all the same.
            if (!repositories.some(({ repo }) => repo === added.repo)) onChange([...repositories, added])
            // `close` would pull the focus back to the add button, away from where the person has
            // just gone.
            if (hasLeft) setAdding(false)
            else close()
          }}
        />
      )}
    </FormBlock>
  )
}

interface AddRepositoryProps {
  /** `hasLeft`: the focus is elsewhere already. */
  onAdd(repository: Repository, hasLeft: boolean): void
  onClose(): void
}

function AddRepository({ onAdd, onClose }: AddRepositoryProps) {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const [text, setText] = useState('')
  const [choices, setChoices] = useState<readonly string[]>([])
  const listId = useId()
  // Read from the text on each render, so the button, the Enter key and leaving the row all judge
  // the same value.
  const added = readRepository(text)
  const isValid = isRepository(added.repo)
  const label = translate('environments.repo_placeholder')
  // With invalid text this does nothing and the row stays open. `hasLeft` is false for the button,
  // which lets the focus return to the add button afterwards.
  const add = (hasLeft = false) => isValid && onAdd(added, hasLeft)
  // Passes true, so a valid repository is taken in without the focus being moved.
  const row = useOpenRow<HTMLDivElement>(() => add(true))

  useEffect(() => {
    // The cleanup turns this off, so an answer that arrives after the row has closed or the
    // account has changed is dropped. Without a person nothing is asked for.
    let isWanted = person !== null
    if (person) void listRepositoryChoices(asAccount(api, person)).then((all) => isWanted && setChoices(all))
    return () => {
      isWanted = false
    }
  }, [api, person])

  // The datalist only suggests. Any text that `isRepository` accepts can be added, whether it is
  // among the choices or not, so the row also works before they arrive.
  return (
    <div className={styles.adding} ref={row}>
      <Input
        autoFocus
        className={fields.box}
        aria-label={label}
        placeholder={label}
        spellCheck={false}
        list={listId}
        value={text}
        onValueChange={setText}
        onKeyDown={rowKeys({ enter: add, leave: onClose })}
      />
      <datalist id={listId}>
        {choices.map((one) => (
          <option key={one} value={one} />
        ))}
      </datalist>
      <Button disabled={!isValid} onClick={() => add()}>
        {translate('environments.add')}
      </Button>
    </div>
  )
}
