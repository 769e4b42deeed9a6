import { useTheme } from 'next-themes'
import { DISPLAY_NAME_MAX_LENGTH, type SettingsSnapshot } from '#shared/settings.ts'
import { useSettings } from '../data/settings.ts'
import { isWindowsPlatform } from '../frame/platform.ts'
import { themeOptions } from '../frame/sidebar/theme-menu.tsx'
import { useAppUpdateReady } from '../state/app-update.ts'
import { Button } from '../ui/button.tsx'
import { Input } from '../ui/input.tsx'
import {
  MultiSelect,
  MultiSelectContent,
  MultiSelectGroup,
  MultiSelectItem,
  MultiSelectTrigger,
  MultiSelectValue,
} from '../ui/multi-select.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'
import { spellcheckerLanguages } from './spellchecker-languages.ts'
import { useDisplayNameField } from './use-display-name-field.ts'

export function GeneralSection() {
  return (
    <>
      <SettingsGroup title="Profile">
        <DisplayName />
      </SettingsGroup>
      <SettingsGroup title="Appearance">
        <Theme />
      </SettingsGroup>
      <SettingsGroup title="Language & Time">
        <FirstDayOfWeek />
        <SpellcheckerLanguages />
      </SettingsGroup>
      {isWindowsPlatform && <Updates />}
    </>
  )
}

function DisplayName() {
  const name = useDisplayNameField()
  return (
    <SettingsRow
      title="Display name"
      description="Used for your greeting on the home page."
      message={name.hasFailed ? 'Could not save your name. Make a change to try again.' : null}
      tone="danger"
    >
      <Input
        className="h-8 w-52"
        aria-label="Display name"
        placeholder="Your name"
        maxLength={DISPLAY_NAME_MAX_LENGTH}
        value={name.text}
        onChange={(event) => name.change(event.target.value)}
        onBlur={name.saveImmediately}
      />
    </SettingsRow>
  )
}

const themeLabels = Object.fromEntries(
  ['system', 'light', 'dark'].map((theme) => [
    theme,
    themeOptions.find(({ value }) => value === theme)?.label ?? theme,
  ]),
)

function Theme() {
  const { theme = 'system', setTheme } = useTheme()
  return (
    <SettingsRow title="Theme" description="Main color of the interface">
      <SettingsSelect
        label="Theme"
        placeholder="Select theme"
        options={themeLabels}
        value={theme}
        onChange={setTheme}
      />
    </SettingsRow>
  )
}

const weekStartOptions: Record<SettingsSnapshot['first_day_of_week'], string> = { sunday: 'Sunday', monday: 'Monday' }

function FirstDayOfWeek() {
  const { settings, isLoading, updateSettings } = useSettings()
  return (
    <SettingsRow title="First day of week" description="Choose which day your calendar week starts on">
      <SettingsSelect
        label="First day of week"
        placeholder="Select day"
        options={weekStartOptions}
        value={settings?.first_day_of_week ?? 'sunday'}
        disabled={isLoading}
        onChange={(first_day_of_week) =>
          updateSettings({ first_day_of_week }).catch((error) => console.error('Error saving setting:', error))
        }
      />
    </SettingsRow>
  )
}

interface SettingsSelectProps<Value extends string> {
  label: string
  placeholder: string
  options: Record<Value, string>
  value: Value
  disabled?: boolean
  onChange: (value: Value) => void
}

function SettingsSelect<Value extends string>({
  label,
  placeholder,
  options,
  value,
  disabled,
  onChange,
}: SettingsSelectProps<Value>) {
  return (
    <Select items={options} value={value} onValueChange={onChange} disabled={disabled ?? false}>
      <SelectTrigger aria-label={label} className="w-52">
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {Object.entries<string>(options).map(([option, name]) => (
          <SelectItem key={option} value={option}>
            {name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

function SpellcheckerLanguages() {
  const { settings, isLoading, updateSettings } = useSettings()
  const changeLanguages = (languages: string[]) => {
    // At least one language must stay selected.
    if (languages.length === 0) return
    updateSettings({ spellchecker_languages: languages }).catch((error) =>
      console.error('Error saving spellchecker languages:', error),
    )
  }
  return (
    <SettingsRow
      title="Spellchecker languages"
      description="Select languages for spell checking (at least one required)"
    >
      <MultiSelect values={settings?.spellchecker_languages ?? ['en-US']} onValuesChange={changeLanguages}>
        <MultiSelectTrigger aria-label="Spellchecker languages" className="w-52" disabled={isLoading}>
          <MultiSelectValue placeholder="Select languages..." />
        </MultiSelectTrigger>
        <MultiSelectContent
          aria-label="Spellchecker languages"
          search={{ placeholder: 'Search languages...', emptyMessage: 'No language found' }}
        >
          <MultiSelectGroup>
            {Object.entries(spellcheckerLanguages).map(([code, name]) => (
              <MultiSelectItem key={code} value={code}>
                {name}
              </MultiSelectItem>
            ))}
          </MultiSelectGroup>
        </MultiSelectContent>
      </MultiSelect>
    </SettingsRow>
  )
}

/**
 * Offers to install an update that has been downloaded. Only Windows needs this setting: on a Mac, the update is in the
 * program's menu, and on Linux, the system installs updates.
 */
function Updates() {
  const { isReady, requestInstallation } = useAppUpdateReady()
  if (!isReady) return null
  return (
    <SettingsGroup title="Updates">
      <SettingsRow title="Update ready" description="Orvale will install it the next time you open the app online.">
        <Button variant="outline" onClick={() => void requestInstallation()}>
          Restart to update
        </Button>
      </SettingsRow>
    </SettingsGroup>
  )
}
