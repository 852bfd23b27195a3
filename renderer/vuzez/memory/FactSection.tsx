/** The facts about the person, or about the folder: first those that wait for an answer, then the newest. */
import { type Dispatch, type ReactNode, type SetStateAction, useEffect, useState } from 'react'
import { useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { BegunRow, CandidateRow, FactRow, passFocusOn } from './FactRows.tsx'
import { isCandidate, type MemoryFact } from './lens.ts'
import { MemoryFactEditor } from './MemoryFactEditor.tsx'
import styles from './memory.module.css'
import { type FactActions, newFact } from './useFactActions.ts'

interface FactSectionProps {
  section: MemoryFact['section']
  all: readonly MemoryFact[]
  found: readonly MemoryFact[]
  isSearched: boolean
  actions: FactActions
  /** What somebody has written about, and may not have saved. */
  begun: ReadonlySet<string>
  /** The id of the fact that is being written, here or in the other section. */
  writing: string | null
  setWriting: Dispatch<SetStateAction<string | null>>
}

/** What it was about, only the Engine knows. There it stays with its folder. */
const forgotten = { revision: 0, status: 'active', text: '', source: 'you', at: 0, replaces: null } as const

export function FactSection(props: FactSectionProps): ReactNode {
  const { section, all, found, isSearched, actions, begun, writing, setWriting } = props
  const name = useVuzezStatus(({ name }) => name)
  /** That of the last one: there the person goes on, once. */
  const [written, setWritten] = useState<string | null>(null)
  useEffect(() => {
    if (written !== null) setWritten(null)
  }, [written])
  /** What is being written about. It stays until the person has done with it, whatever becomes of it meanwhile. */
  const [opened, setOpened] = useState<MemoryFact | null>(null)
  const { busy } = actions
  const here = found.filter((fact) => fact.section === section)
  const waiting = here.filter(isCandidate)
  const asked = new Set(waiting.map(({ replaces }) => replaces))
  const open = opened?.id === writing ? opened : null
  const isLost = open !== null && !all.some(({ id }) => id === open.id)
  const known = here.filter((fact) => !isCandidate(fact) && !asked.has(fact.id) && fact.id !== open?.id)
  if (open) known.push(all.find(({ id }) => id === open.id) ?? open)
  known.sort((a, b) => b.at - a.at)
  const elsewhere = [...begun].filter((id) => {
    const about = all.find((fact) => fact.id === id)
    return id !== writing && !known.some((fact) => fact.id === id) && (about?.section ?? 'you') === section
  })
  const heading = `memory-${section}`

  function edit(id: string) {
    const known = all.find((fact) => fact.id === id) ?? { ...forgotten, id, section }
    setOpened(id === newFact ? null : known)
    setWriting(id)
  }

  function close() {
    setWritten(writing)
    setWriting(null)
  }

  /** The words may be gone on with in the other section. */
  function leave() {
    close()
    setOpened(null)
  }

  /** It closes at once. What couldn't be saved is there again. */
  async function save(id: string, run: () => Promise<boolean>) {
    close()
    const isSaved = await run()
    if (!isSaved) setWriting((now) => now ?? id)
    return isSaved
  }

  return (
    <section className={styles.section} data-memory-section={section} aria-labelledby={heading}>
      <h2 id={heading}>{translate(`your_vuzez.memory.${section}`)}</h2>
      <p className={styles.quiet}>{translate(`your_vuzez.memory.${section}.line`, { name })}</p>
      <ul>
        {waiting.map((fact) => (
          <CandidateRow
            key={fact.id}
            fact={fact}
            before={all.find(({ id }) => id === fact.replaces)?.text ?? null}
            {...{ actions }}
          />
        ))}
        {known.map((fact) =>
          fact.id === open?.id ? (
            <li key={fact.id} ref={passFocusOn} data-memory-fact={fact.id}>
              <MemoryFactEditor
                id={fact.id}
                first={fact.text}
                isLost={isLost}
                label={translate('your_vuzez.memory.edit_label')}
                labelHidden
                onClose={leave}
                onSave={(text) =>
                  save(fact.id, () => (isLost ? actions.bringBack(fact, text) : actions.edit(fact, text)))
                }
              />
            </li>
          ) : (
            <FactRow
              key={fact.id}
              {...{ fact, name, actions }}
              takesFocus={written === fact.id}
              isBegun={begun.has(fact.id)}
              onEdit={() => edit(fact.id)}
            />
          ),
        )}
        {!isSearched &&
          elsewhere.map((id) => (
            <BegunRow key={id} id={id} isKnown={all.some((fact) => fact.id === id)} onEdit={edit} />
          ))}
        {here.length === 0 && !isSearched && (
          <li className={styles.quiet}>{translate(`your_vuzez.memory.empty_${section}`, { name })}</li>
        )}
      </ul>
      {section === 'you' &&
        (writing === newFact ? (
          <MemoryFactEditor
            id={newFact}
            first=""
            label={translate('your_vuzez.memory.add_label', { name })}
            onClose={close}
            onSave={(text) => save(newFact, () => actions.add(text))}
          />
        ) : (
          <Button
            variant="ghost"
            className={styles.add}
            icon={<PlusIcon size={14} />}
            disabled={busy.has(newFact)}
            focusableWhenDisabled
            autoFocus={written === newFact}
            data-memory-add=""
            onClick={() => setWriting(newFact)}
          >
            {translate('your_vuzez.memory.add')}
          </Button>
        ))}
    </section>
  )
}
