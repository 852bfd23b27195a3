import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'

/** For what may go away while it has the focus: a project's row, or what has led to the projects. */
export const handsFocusToProjects = handsFocusWithin('[data-place]', '[data-local-project]')
