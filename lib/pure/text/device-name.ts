/** Windows opens a device in place of a file of such a name, in any folder and with any extension. */
export const isDeviceName = (name: string): boolean => /^(con|prn|aux|nul|(com|lpt)[1-9¹²³])(\.|$)/i.test(name)
