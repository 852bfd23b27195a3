/** What would run by itself from now on: as the person will find it among their automations. */
import type { ReactNode } from 'react'
import type { ProposedRoutine } from '#core/engine/automations.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { folderBaseName } from '#renderer/foundation/page/paths.ts'
import { describeRrule } from '#renderer/foundation/schedule/schedules.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { FolderIcon, RoutinesIcon, ShieldCheckIcon } from '#renderer/kit/icons/icons.ts'
import styles from './approvals.module.css'

export function RoutineRequest({ routine }: { routine: ProposedRoutine }): ReactNode {
  // The thread's id is never shown. Whether there is one decides the words: with an id the routine
  // goes on in this conversation, with null it starts a new session.
  const { name, prompt, rrule, workspace, destination_thread_id: thread } = routine
  const when = describeRrule(rrule)
  // The description is compared with the translated text for a custom schedule, so both must come
  // from the same language. Where they match, the words tell too little and the rule itself is
  // shown beside them.
  const isCustom = when === translate('routines.when.custom')
  // The folder is shown by its last part, /home/ada/tidepool as "tidepool", with the whole path in
  // the title. The prompt stands in full, since it is what would run.
  return (
    <div className={styles.routine} data-approval-routine="">
      <strong dir="auto">{spelledOut(name)}</strong>
      <ul>
        <li>
          <RoutinesIcon size={14} />
          <span>{when}</span>
          {isCustom && <code>{spelledOut(rrule)}</code>}
        </li>
        <li>
          <FolderIcon size={14} />
          <span title={workspace}>
            {translate('common.pair', {
              a: folderBaseName(workspace),
              b: translate(thread ? 'routines.where.this' : 'routines.where.new'),
            })}
          </span>
        </li>
      </ul>
      <p dir="auto" className={joinClasses('scroll', styles.instructions)}>
        {spelledOut(prompt, true)}
      </p>
      <p className={styles.rights}>
        <ShieldCheckIcon size={14} />
        {translate('routines.permissions_line')}
      </p>
    </div>
  )
}
