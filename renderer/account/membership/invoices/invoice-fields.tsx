/*
 * Draws the fields of an invoice request without keeping any state: the values come from `form`,
 * and each edit goes to `onEdit`, whose owner must merge it and pass the new form back. Until that
 * happens a field keeps showing its old value. The amount is read-only and is never reported. The
 * title type decides whether the taxpayer number is asked for.
 */
import type { ChangeEvent } from 'react'
import { Field, Input, NativeSelect, Textarea } from '../../../ui/index.ts'
import type { InvoiceForm } from './invoice-form.ts'
import './invoices.css'

interface InvoiceFieldsProps {
  amount: string
  form: InvoiceForm
  /**
   * Gets one changed field at a time, not the whole form.
   */
  onEdit: (change: Partial<InvoiceForm>) => void
}

export function InvoiceFields({ amount, form, onEdit }: InvoiceFieldsProps) {
  // Switching to 'personal' hides the taxpayer number but reports only the new `title_type`, so a
  // number typed earlier isn't cleared from here.
  const isEnterprise = form.title_type === 'enterprise'
  // Makes the `value` and `onChange` of one field. `asTyped` reshapes the text before it is
  // reported: typing 'ab12' as the taxpayer number reports { taxpayer_id: 'AB12' }. Without it the
  // text goes through unchanged.
  const bound = (name: keyof InvoiceForm, asTyped = (text: string) => text) => ({
    value: form[name],
    // The event type asks for nothing but a `value`, so the same handler fits inputs, selects and
    // text areas.
    onChange: (event: ChangeEvent<{ value: string }>) => onEdit({ [name]: asTyped(event.currentTarget.value) }),
  })
  // React omits an attribute that is undefined but writes an empty one, so the title has
  // `data-wide` only while no taxpayer number follows it.
  return (
    <div className="vrd-invoice-fields">
      <Field label="申请金额" help="金额取支付订单实付金额，不可修改">
        {control => <Input {...control} value={amount} readOnly />}
      </Field>
      <Field label="抬头类型">
        {control => (
          <NativeSelect {...control} {...bound('title_type')}>
            <option value="personal">个人</option>
            <option value="enterprise">企业</option>
          </NativeSelect>
        )}
      </Field>
      <Field label="发票抬头" data-wide={isEnterprise ? undefined : ''}>
        {control => (
          <Input
            {...control}
            {...bound('title')}
            maxLength={200}
            placeholder={isEnterprise ? '单位名称' : '个人姓名'}
          />
        )}
      </Field>
      {isEnterprise && (
        <Field label="纳税人识别号">
          {control => (
            <Input
              {...control}
              {...bound('taxpayer_id', text => text.toUpperCase())}
              maxLength={18}
              placeholder="18位统一社会信用代码"
            />
          )}
        </Field>
      )}
      <Field label="收票邮箱">
        {control => <Input {...control} {...bound('email')} type="email" maxLength={254} required />}
      </Field>
      <Field label="手机号（可选）">
        {control => <Input {...control} {...bound('phone')} type="tel" maxLength={32} />}
      </Field>
      <Field label="开票类型" data-wide>
        {control => (
          <NativeSelect {...control} {...bound('invoice_type')}>
            <option value="vat_normal">增值税普通发票</option>
            <option value="vat_special" disabled>
              增值税专用发票（暂未开放）
            </option>
          </NativeSelect>
        )}
      </Field>
      <Field label="备注（可选）" data-wide>
        {control => (
          <Textarea
            {...control}
            {...bound('remark')}
            maxLength={1000}
            rows={3}
            placeholder="不会改变订单金额和开票资格"
          />
        )}
      </Field>
    </div>
  )
}
