/*
 * Offers the drive permissions as a select box and holds their labels, which the permissions
 * dialog shows too.
 */
import type { ComponentProps } from 'react'
import type { DrivePermission } from '../../../common/drive/index.ts'
import { NativeSelect } from '../../ui/index.ts'

/**
 * The order here is the order of the options.
 */
export const permissionLabels: Record<DrivePermission, string> = { read: '阅读', write: '编辑', manage: '管理' }

interface PermissionSelectProps extends Omit<ComponentProps<typeof NativeSelect>, 'onChange'> {
  value: DrivePermission
  onChange: (permission: DrivePermission) => void
}

/**
 * The cast holds because the option values are the keys of permissionLabels. Other props go on to
 * NativeSelect.
 */
export function PermissionSelect({ onChange, ...select }: PermissionSelectProps) {
  return (
    <NativeSelect onChange={event => onChange(event.target.value as DrivePermission)} {...select}>
      {Object.entries(permissionLabels).map(([value, label]) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </NativeSelect>
  )
}
