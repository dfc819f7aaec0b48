export { AnnouncementCentre } from './announcements/announcement-centre.tsx'
export { InstallingDialog } from './installing-dialog.tsx'
export { SidebarUpdateButton } from './sidebar-update-button.tsx'

/**
 * Loads the page's module on demand, so that its code and styles come only when needed.
 */
export const loadUpdatesPage = async () => (await import('./updates-page.tsx')).UpdatesPage
