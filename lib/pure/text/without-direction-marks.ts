/**
 * For what another person or an agent wrote, and the user judges by its looks: a mark that turns the writing direction
 * lets `fdp.exe` read as `exe.pdf`, and a command as another one.
 */
export const withoutDirectionMarks = (text: string): string => text.replace(/\p{Bidi_Control}/gu, '_')
