/**
 * Windows opens a device in place of a file of such a name, in any folder and with any extension. Some programs there
 * refuse the 0 as well.
 */
export const isDeviceName = (name: string): boolean => /^(con|prn|aux|nul|(com|lpt)[\d¹²³])(\.|$)/i.test(name)
