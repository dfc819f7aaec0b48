export type { BrowserOpenRequest } from './browser-chrome-store.ts'
export { ResearchBrowserChrome } from './research-browser-chrome.tsx'
