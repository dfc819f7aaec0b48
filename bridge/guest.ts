// Laid into the research browser's pages ahead of their scripts, where the application answers their dialogs itself.

import { replaceWebsiteDialogs } from './website-dialogs.ts'

replaceWebsiteDialogs(window)
