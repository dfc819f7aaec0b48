/** Making a formatter takes far longer than using it, and a list formats hundreds of times. */
const formatters = new Map<string, Intl.DateTimeFormat>()

/** In the time zone that the computer has now: a formatter stays in the one that it was made in. */
export function formatLocalTime(time: number, language: string, fields: Intl.DateTimeFormatOptions): string {
  const year = new Date(time).getFullYear()
  // To ask for the zone's name would make a formatter. Its clocks in winter and in summer tell it as well.
  const offsets = [0, 6].map(month => new Date(year, month).getTimezoneOffset())
  const key = JSON.stringify([language, fields, offsets])
  const formatter = formatters.get(key) ?? new Intl.DateTimeFormat(language, fields)
  formatters.set(key, formatter)
  return formatter.format(time)
}
