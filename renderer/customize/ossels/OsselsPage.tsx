/** The Vuzez itself, the specialists beside it, and the coding agents of other makers. */
import { type ReactNode, useContext, useEffect, useState } from 'react'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { HostContext, useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { RecycleHomeDialog } from '#renderer/vuzez/crew/RecycleHomeDialog.tsx'
import { newcomer } from '#renderer/vuzez/crew/forms.ts'
import { syncCrew } from '#renderer/vuzez/crew/sync.ts'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import { ImportSpecialist } from '#renderer/vuzez/templates/ImportSpecialist.tsx'
import { ShareSpecialist } from '#renderer/vuzez/templates/ShareSpecialist.tsx'
import { CrewEditor } from './CrewEditor.tsx'
import { ExternalAgentsSection } from './ExternalAgentsSection.tsx'
import styles from './ossels.module.css'
import { RemoveSpecialist } from './RemoveSpecialist.tsx'
import { LeftRow, MainVuzezRow, SpecialistRow } from './rows.tsx'
import { useLeftForms } from './useSpecialistForm.ts'
import { useCrewIntent } from './useCrewIntent.ts'
import { useTemplateLinks } from './useTemplateLinks.ts'

/** Whoever has written into their files finds it here: nobody goes on with an older text. */
function useFreshCrew() {
  const host = useContext(HostContext)!
  useEffect(() => {
    // The outcome isn't waited for: the page shows the crew that it has, and follows when
    // `useCrew` brings another.
    const look = () => void syncCrew(host.getState())
    // Once at the start, then each time the window gets the focus back, as it does when somebody
    // returns from another program. The effect hands back what `listen` returns, as its cleanup.
    look()
    return listen(window, 'focus', look)
  }, [host])
}

/** What lies over the list, and about whom. */
export type Over =
  { kind: 'edit' | 'recycle' | 'share' | 'remove'; about: VuzezIdentity } | { kind: 'import'; link: string }

/**
 * Lists the crew and decides what lies over it. The rows, the header, an intent from elsewhere and
 * a template link all end in `setOver`, and the dialogs at the bottom are drawn from that one
 * value.
 */
export function OsselsPage(): ReactNode {
  // Called without using its result: `translate` is a plain function, and this ties the page to
  // the language.
  useLocale()
  useFreshCrew()
  const { crew, error } = useCrew()
  const usualModel = useApp(({ config }) => config?.model ?? null)
  const [search, setSearch] = useState('')
  // One value for all dialogs, so that two can't be open at once: opening another replaces the
  // first.
  const [over, setOver] = useState<Over | null>(null)
  const close = () => setOver(null)
  // Keeps the specialist as it was at the press. While the editor is open, the page looks up the
  // current one by this id and falls back to this copy if it isn't in the crew, as with a new or a
  // removed one.
  const edit = (about: VuzezIdentity) => setOver({ kind: 'edit', about })
  // A fresh id each time. As the editor has the id for its key, each new specialist starts with an
  // editor of its own. The draft kept under "new" is opened this way too, since it belongs to no
  // one in the crew.
  const make = () => edit({ id: crypto.randomUUID(), ...newcomer })
  // An intent that names nobody asks for a new specialist.
  useCrewIntent((one) => (one ? edit(one) : make()))
  useTemplateLinks((link) => setOver({ kind: 'import', link }))

  // An empty search, or one of spaces, becomes "", which every text includes, so the whole crew is
  // found.
  const wanted = search.trim().toLocaleLowerCase()
  // The fields are searched as one line: "ada rev" finds a specialist named Ada whose purpose
  // begins with "Reviews". The model and the agent count as well.
  const found = crew.ossels.filter(({ name, purpose, model, externalAgentId }) =>
    [name, purpose, model ?? '', externalAgentId ?? ''].join(' ').toLocaleLowerCase().includes(wanted),
  )
  // The forms that were begun and not finished, by id. A specialist in the list is marked as begun
  // if it has one here.
  const left = useLeftForms(over)
  // Drafts with no specialist beside them get rows of their own after the crew. They go away
  // during a search, which looks through the crew alone.
  const alone = wanted ? [] : [...left].filter(([, { isAlone }]) => isAlone)

  // Which message the list shows depends on what is missing. The invitation to make a first one
  // needs an empty crew, no draft of its own and no failed read, so that an error isn't taken for
  // an empty crew. "No results" needs a crew of which the search finds nobody. Without a crew
  // there is no search field either. The number of tasks in a row is how many assignments hold the
  // id of that specialist: with a, b, a assigned, the row of a gets 2.
  return (
    <div className={styles.page} data-agents-vocabulary="unified" data-customize-page="ossels">
      <CustomizePageHeader
        title={translate('customize.ossels')}
        subtitle={translate('customize.ossels.subtitle')}
        action={
          <>
            <Button
              disabled={error}
              onClick={() => setOver({ kind: 'import', link: '' })}
              data-vuzez-template-import=""
            >
              {translate('vuzez.template.import')}
            </Button>
            <Button variant="primary" disabled={error} onClick={make}>
              {translate('customize.ossels.new')}
            </Button>
          </>
        }
      />
      <ListSection title={translate('crew.main')} line={translate('crew.main_hint')}>
        <ul>
          <MainVuzezRow model={usualModel} />
        </ul>
      </ListSection>
      <ListSection title={translate('crew.identities')} count={crew.ossels.length} line={translate('crew.task_hint')}>
        {crew.ossels.length > 0 && (
          <SearchField
            className={styles.search!}
            label={translate('crew.search')}
            placeholder={translate('crew.search')}
            value={search}
            onValueChange={setSearch}
          />
        )}
        {error && <Notice tone="error">{translate('crew.read_failed')}</Notice>}
        {found.length + alone.length > 0 && (
          <ul aria-label={translate('crew.identities')}>
            {found.map((one) => (
              <SpecialistRow
                key={one.id}
                one={one}
                usualModel={usualModel}
                isBegun={left.has(one.id)}
                tasks={Object.values(crew.assignments).filter((id) => id === one.id).length}
                onOver={(kind) => setOver({ kind, about: one })}
              />
            ))}
            {alone.map(([id, form]) => (
              <LeftRow key={id} form={form} onOpen={() => (id === 'new' ? make() : edit(form.identity))} />
            ))}
          </ul>
        )}
        {crew.ossels.length + alone.length === 0 && !error && <FirstOne onMake={make} />}
        {crew.ossels.length > 0 && found.length === 0 && (
          <p role="status" className={styles.none}>
            {translate('crew.no_results')}
          </p>
        )}
        <p className={styles.none}>{translate('crew.scope')}</p>
      </ListSection>
      <ExternalAgentsSection />

      {over?.kind === 'edit' && (
        <CrewEditor
          key={over.about.id}
          identity={(over.about.name && crew.ossels.find(({ id }) => id === over.about.id)) || over.about}
          isRemoved={left.get(over.about.id)?.isAlone === true}
          onClose={close}
        />
      )}
      {over?.kind === 'recycle' && <RecycleHomeDialog member={over.about} name={over.about.name} onClose={close} />}
      {over?.kind === 'share' && <ShareSpecialist one={over.about} onClose={close} />}
      {over?.kind === 'remove' && <RemoveSpecialist one={over.about} onClose={close} />}
      {over?.kind === 'import' && <ImportSpecialist key={over.link} link={over.link} onClose={close} />}
    </div>
  )
}

/**
 * Its button runs the same `make` as the one in the header, so both open the editor in the same
 * way.
 */
const FirstOne = ({ onMake }: { onMake(): void }) => (
  <div className={styles.first}>
    <VuzezMark size={64} />
    <div>
      <h3>{translate('crew.empty_title')}</h3>
      <p>{translate('crew.empty')}</p>
    </div>
    <Button onClick={onMake}>{translate('customize.ossels.new')}</Button>
  </div>
)
