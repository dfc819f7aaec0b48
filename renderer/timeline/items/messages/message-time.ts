const twoDigits = (value: number) => String(value).padStart(2, '0')

/** `dayOf` names any day but today. An invalid time gives the empty text. */
function timeWithDay(time: number, now: number, dayOf: (date: Date, today: Date) => string): string {
  const date = new Date(time)
  const today = new Date(now)
  if (Number.isNaN(date.getTime())) return ''
  const clock = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
  return date.toDateString() === today.toDateString() ? clock : `${dayOf(date, today)} ${clock}`
}

export function formatMessageTime(time: number, now = Date.now()): string {
  return timeWithDay(time, now, date =>
    [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-'),
  )
}

/** For lists: it leaves out the year and the month when they are the present ones. */
export function relativeTime(time: number, now = Date.now()): string {
  return timeWithDay(time, now, (date, today) => {
    const year = date.getFullYear() === today.getFullYear() ? '' : `${date.getFullYear()}年`
    const month = !year && date.getMonth() === today.getMonth() ? '' : `${date.getMonth() + 1}月`
    return `${year}${month}${date.getDate()}日`
  })
}
