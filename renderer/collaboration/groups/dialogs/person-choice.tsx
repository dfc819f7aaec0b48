/*
 * Renders one person as a labelled checkbox that keeps no state: ticking passes the parent a new
 * array with the id at its end, and unticking one without it.
 */
import { Checkbox, Label } from '../../../ui/index.ts'

interface PersonChoiceProps {
  id: string
  name: string
  /** In the order in which they were ticked. */
  chosen: string[]
  onChange: (chosen: string[]) => void
}

export function PersonChoice({ id, name, chosen, onChange }: PersonChoiceProps) {
  return (
    <Label>
      <Checkbox
        checked={chosen.includes(id)}
        onCheckedChange={isChosen => onChange(isChosen ? [...chosen, id] : chosen.filter(other => other !== id))}
      />
      <span className="collaboration-person-name">{name}</span>
    </Label>
  )
}
