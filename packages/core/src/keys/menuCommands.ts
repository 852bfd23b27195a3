/**
 * The commands of the application menu that a page carries out, and whether pages can yet. The menu leaves out those that
 * they can't. A test of the pages' actions fails when a line here is no longer true.
 */
export const MENU_COMMANDS = {
  'app.new': true,
  'app.new_window': true,
  'app.settings': true,
  'vuzez.voice': true,
  'app.palette': true,
  'app.connect': true,
  'app.customize': true,
  'customize.plugins': true,
  'app.shortcuts': true,
  'app.report_bug': true,
}

export type MenuCommand = keyof typeof MENU_COMMANDS
