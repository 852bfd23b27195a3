import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './menu.module.css'

/** For pages that put a menu together from its parts: these make it look like all others. */
export const menuClasses = {
  popup: joinClasses(classes.overlay, classes.anchored, styles.popup),
  item: joinClasses(classes.action, styles.item),
  /** In place of the icon: holds the mark of an item that is on. */
  check: styles.check!,
  text: styles.text!,
  /** Keys, at the far edge. */
  shortcut: classes.end,
  separator: styles.separator!,
  label: styles.label!,
  header: styles.header!,
}
