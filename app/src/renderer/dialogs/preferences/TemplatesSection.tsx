// Export formats that the user writes as templates.

import { uniqueForkName } from '#core/shared/panels.ts'
import type { ExportTemplate } from '#core/shared/settings.ts'
import { IconButton } from '../../parts/IconButton.tsx'
import { oneClick } from '../../parts/oneClick.ts'
import { useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { useNamedList, type ListPlace } from './namedList.ts'
import { Hint } from './rows.tsx'
import { TemplateRow } from './TemplateRow.tsx'

/**
 * The body that a new export template starts with: a loop that writes the same line for each
 * entry.
 */
const STARTER_TEMPLATE = `{{#each entries}}
{{authorsText}} ({{year}}). {{title}}. {{venue}}. [{{citeKey}}]
{{/each}}
`

/**
 * Unlike the forks of a panel, writing touches nothing but the list, so a template that is renamed
 * or removed has no second setting to keep in step, and the other arguments of `write` are left
 * out.
 */
const EXPORT_TEMPLATES: ListPlace<ExportTemplate> = {
  read: settings => settings.exportTemplates,
  write: exportTemplates => ({ exportTemplates }),
}

export function TemplatesSection(props: SectionProps) {
  const t = useT()
  // The ids stay with their members through a rename, and also tell which names belong to the
  // other rows.
  const { rows, add, change, remove } = useNamedList(props, EXPORT_TEMPLATES)
  // The extension decides the first view: "html" opens as a page, while "bib" or "txt" opens as
  // text. A new template has "html". Its name is sought in the list that `add` passes in, so it is
  // still free when it is saved.
  return (
    <>
      <h2>{t('prefs.exportTemplates')}</h2>
      <Hint text={t('prefs.exportTemplatesHint')} />
      {rows.length === 0 && <Hint text={t('prefs.noTemplates')} />}
      {rows.map(({ id, member }) => (
        <TemplateRow
          key={id}
          template={member}
          taken={rows.filter(other => other.id !== id).map(other => other.member.name)}
          mode={member.extension === 'html' ? 'html' : 'text'}
          frameTitle={t('prefs.htmlPreview')}
          render={(documentId, body) => globalThis.tomarel.previewTemplate({ documentId, body })}
          onChange={patch => change(id, patch)}
          onRemove={() => void remove(id)}
        />
      ))}
      <IconButton
        icon="plus"
        label={t('prefs.addExportTemplate')}
        className="tq-btn--round"
        onClick={oneClick(() =>
          add(templates => ({
            name: uniqueForkName('Template', templates),
            extension: 'html',
            body: STARTER_TEMPLATE,
          })),
        )}
      />
    </>
  )
}
