/*
 * Draws the row for the branch prefix: a text field and, where it makes a difference, a reset
 * button. The field checks its text with `isValidBranchPrefix` and hands over either a value to
 * keep or a problem to show. Field and reset both end in `choose`, so they store and redraw in the
 * same way.
 */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  branchPrefix,
  DEFAULT_BRANCH_PREFIX,
  isValidBranchPrefix,
  setBranchPrefix,
} from '#renderer/foundation/workspace/branches.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { handsFocusToRow } from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { ValidatedTextInput } from '#renderer/shell/pieces/settings/inputs.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

/** What the branches of new worktrees begin with. */
export function BranchPrefixRow(): ReactNode {
  // The function itself is passed, so React calls it once, for the first render. Later values come
  // in through `choose`.
  const [prefix, setPrefix] = useState(branchPrefix)
  const [problem, setProblem] = useState<string | null>(null)
  const label = translate('settings.row.branch_prefix')

  // Clears the problem first, so that a reset also removes the message about an earlier wrong
  // entry.
  function choose(text: string) {
    setProblem(null)
    setBranchPrefix(text)
    // Reads the prefix back instead of using `text`, so the row shows what is in force after
    // storing.
    setPrefix(branchPrefix())
  }

  // Reset is drawn only while the prefix differs from the default, so a reset that works removes
  // the button just pressed.
  return (
    <SettingRow
      id="branch_prefix"
      label={label}
      line={translate('settings.row.branch_prefix.line')}
      extra={
        problem && (
          <p role="alert" className={styles.problem} data-branch-prefix-problem="">
            {problem}
          </p>
        )
      }
      control={
        <>
          {prefix !== DEFAULT_BRANCH_PREFIX && (
            <Button
              ref={handsFocusToRow}
              variant="ghost"
              data-reset="branch_prefix"
              onClick={() => choose(DEFAULT_BRANCH_PREFIX)}
            >
              {translate('settings.reset')}
            </Button>
          )}
          <ValidatedTextInput
            value={prefix}
            label={label}
            valid={isValidBranchPrefix}
            problem={translate('settings.branch_prefix.invalid')}
            onCommit={choose}
            onProblem={setProblem}
          />
        </>
      }
    />
  )
}
