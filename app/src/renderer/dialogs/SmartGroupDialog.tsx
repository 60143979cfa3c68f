// Creates a smart group or edits the conditions of one.

import { useEffect, useRef, useState } from 'react'
import { StringComparison } from '#core/groups/conditions.ts'
import type { ConditionSpec, Conjunction } from '#core/shared/contract.ts'
import { IconButton } from '../parts/IconButton.tsx'
import { Icon } from '../parts/icons.tsx'
import { FormRow } from '../parts/FormRow.tsx'
import { Modal } from '../parts/Modal.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'

/**
 * Holds a smart group as a draft in component state and writes it to the store only on submit.
 * Without a group id the form starts with one blank condition and can be sent at once; with an id
 * it first loads the name, conjunction and conditions, and submit stays off until they have
 * arrived. Edits replace the array of conditions with a new one. Submit either edits the existing
 * group or creates one and then files it in the selected folder, and closes the dialog after that.
 */
const FIELDS = ['Title', 'Author', 'Journal', 'Year', 'Keywords', 'Pubtype', 'Abstract', 'Note']
/**
 * Pairs of comparison code and text key. A stored condition may have a code that is not among
 * these; its row then gets an extra option showing the bare number, so that the select can still
 * display it and saving leaves it as it was.
 */
const COMPARISONS = [
  [StringComparison.Contain, 'smart.cmp.contains'],
  [StringComparison.NotContain, 'smart.cmp.notContains'],
  [StringComparison.Equal, 'smart.cmp.is'],
  [StringComparison.NotEqual, 'smart.cmp.isNot'],
  [StringComparison.StartWith, 'smart.cmp.startsWith'],
  [StringComparison.EndWith, 'smart.cmp.endsWith'],
] as const
/**
 * Every added row starts as this same object. That works because `change` copies a row before it
 * patches it; writing into a row directly would alter the other new rows as well.
 */
const NEW_ROW: ConditionSpec = { key: 'Title', comparison: StringComparison.Contain, value: '' }

export function SmartGroupDialog({ groupId: editGroupId, onClose }: DialogProps) {
  const t = useT()
  const store = useStoreApi()
  const groupEdit = useStore(state => state.groupEdit)
  // False while an existing group is loading. Otherwise an early Save would overwrite the group
  // with the default name and the blank row.
  const [ready, setReady] = useState(editGroupId === undefined)
  const [name, setName] = useState(t('smart.defaultName'))
  const [conjunction, setConjunction] = useState<Conjunction>(0)
  const [conditions, setConditions] = useState([NEW_ROW])
  const addButton = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    if (editGroupId === undefined) return
    // Cleared by the cleanup below, so that a reply which comes after the dialog has closed, or
    // after the group id has changed, is dropped.
    let open = true
    void store
      .getState()
      .groupConditions(editGroupId)
      .then(group => {
        // When no group comes back, `ready` stays false and the form cannot be submitted.
        if (!group || !open) return
        if (group.name) setName(group.name)
        setConjunction(group.conjunction)
        // A group without conditions keeps the blank starting row, so there is still a row to fill
        // in. An empty key becomes Title because submit leaves out conditions that have no key.
        if (group.conditions.length)
          setConditions(group.conditions.map(condition => ({ ...condition, key: condition.key || 'Title' })))
        setReady(true)
      })
    return () => {
      open = false
    }
  }, [editGroupId, store])

  // Builds on the conditions of the current render. With three rows, `change(1, { value: 'x' })`
  // copies the second with the new value and passes on the first and third as they are.
  const change = (index: number, patch: Partial<ConditionSpec>) =>
    setConditions(conditions.map((condition, i) => (i === index ? { ...condition, ...patch } : condition)))

  function remove(index: number) {
    // One row has to remain, so removing the only one does nothing.
    if (conditions.length < 2) return
    // The last row takes the focus with it, and the next Enter must not mean Create.
    if (index === conditions.length - 1) addButton.current!.focus()
    // Rows are keyed by index, so the values move up while the last row's elements go away.
    // Removing index 0 of three leaves elements 0 and 1 showing what 1 and 2 held; that is why
    // only the last row needs its focus moved.
    setConditions(conditions.filter((_, i) => i !== index))
  }

  async function submit() {
    // Submitting from the modal does not pass through the disabled button, so the check has to be
    // made here too.
    if (!ready) return
    setReady(false) // a second press makes no second group
    // Applies to both branches: a blank name falls back on the default one, and conditions without
    // a key are left out.
    const group = {
      name: name.trim() || t('smart.defaultName'),
      conditions: conditions.filter(condition => condition.key),
      conjunction,
    }
    if (editGroupId !== undefined) {
      await groupEdit({ kind: 'editSmart', groupId: editGroupId, ...group })
    } else {
      // Read before the await, so that a selection which changes while the group is being created
      // does not decide where it goes.
      const folderId = store.getState().selectedFolderId
      const groupId = await groupEdit({ kind: 'createSmart', ...group })
      // Filing is a second edit that needs the id of the new group. Without an id or a selected
      // folder it is skipped.
      if (groupId && folderId) await groupEdit({ kind: 'setGroupFolder', groupId, folderId })
    }
    onClose()
  }

  return (
    <Modal
      wide
      title={t(editGroupId === undefined ? 'smart.newTitle' : 'smart.editTitle')}
      onClose={onClose}
      onSubmit={() => void submit()}
      footer={
        <>
          <button className="tq-btn" onClick={onClose}>
            {t('common.cancel')}
          </button>
          <button className="tq-btn tq-btn--primary" disabled={!ready} onClick={() => void submit()}>
            {t(editGroupId === undefined ? 'common.create' : 'common.save')}
          </button>
        </>
      }
    >
      <FormRow label={t('common.name')}>
        {id => (
          <input
            id={id}
            className="tq-input"
            autoFocus
            onFocus={event => event.target.select()}
            value={name}
            onChange={event => setName(event.target.value)}
          />
        )}
      </FormRow>
      <FormRow label={t('smart.match')}>
        {id => (
          <select
            id={id}
            className="tq-input"
            value={conjunction}
            onChange={event => setConjunction(event.target.value === '1' ? 1 : 0)}
          >
            <option value={0}>{t('smart.matchAll')}</option>
            <option value={1}>{t('smart.matchAny')}</option>
          </select>
        )}
      </FormRow>
      {conditions.map((condition, index) => (
        <div className="tq-formrow" key={index}>
          <select
            className="tq-input"
            aria-label={t('fr.field')}
            value={condition.key}
            onChange={event => change(index, { key: event.target.value })}
          >
            {(FIELDS.includes(condition.key) ? FIELDS : [condition.key, ...FIELDS]).map(field => (
              <option key={field}>{field}</option>
            ))}
          </select>
          <select
            className="tq-input"
            aria-label={t('smart.match')}
            value={condition.comparison}
            onChange={event => change(index, { comparison: Number(event.target.value) })}
          >
            {COMPARISONS.some(([code]) => code === condition.comparison) || (
              <option value={condition.comparison}>{condition.comparison}</option>
            )}
            {COMPARISONS.map(([code, key]) => (
              <option key={code} value={code}>
                {t(key)}
              </option>
            ))}
          </select>
          <input
            className="tq-input"
            value={condition.value}
            placeholder={t('smart.valuePlaceholder')}
            aria-label={t('smart.valuePlaceholder')}
            onChange={event => change(index, { value: event.target.value })}
          />
          <IconButton
            icon="close"
            label={t('smart.removeCondition')}
            className="tq-btn--quiet"
            onClick={event => oneClick(() => remove(index))(event)}
          />
        </div>
      ))}
      <button
        ref={addButton}
        className="tq-btn tq-btn--small"
        onClick={oneClick(() => setConditions([...conditions, NEW_ROW]))}
      >
        <Icon name="plus" />
        {t('smart.addCondition').replace('＋', '')}
      </button>
    </Modal>
  )
}
