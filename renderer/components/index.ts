export { OfficeComponentPrompt } from './office/office-component-prompt.tsx'
export { OfficeComponentToast } from './office/office-component-toast.tsx'
export { PluginMarketplace } from './plugins/plugin-marketplace.tsx'
