/*
 * Keeps a draft's signature in step with the signature settings, the sender and the user's choice.
 * The settings live in a small store here, while the signature itself is part of the session's
 * draft. Loading the settings adds the default to a letter without a signature; later changes
 * render the blocks anew through `resolve`. A stored `choice` marks a decision of the user, and
 * its absence means that the letter follows the default.
 */
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import type { MessageSignature, RevisedSignatureSettings } from '../../../shared/compose/signature.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { trackNewestRequest } from '../../kit/state/newest-request.ts';
import { createStore } from '../../kit/state/store.ts';
import type { ComposeSession } from '../compose-session.ts';
import {
  defaultSignatureTemplateId,
  renderSignatureTemplate,
  signatureFields,
} from './signature-template.ts';

type Dependencies = {
  load: () => Promise<RevisedSignatureSettings>;
  accounts: () => readonly PublicMailAccount[];
  groups: () => readonly AccountGroup[];
};

/**
 * The null choice sets this apart from empty blocks without a choice, which mean a default that
 * has nothing to show.
 */
const NO_SIGNATURE: MessageSignature = { choice: null, blocks: [] };

/** The letter's signature: the account's default until the user chooses another. */
export function createDraftSignature(session: ComposeSession, { load, accounts, groups }: Dependencies) {
  type State = { settings: RevisedSignatureSettings | undefined; error: string };
  const { get, set, subscribe } = createStore<State>({ settings: undefined, error: '' });
  const requests = trackNewestRequest();

  async function loadSettings(): Promise<void> {
    const isNewest = requests.begin();
    set({ settings: undefined, error: '' });
    try {
      const settings = await load();
      if (isNewest()) set({ settings });
      // Runs for an outdated reply too, which does no harm: it reads the settings from the store
      // and stops if there are none.
      addDefault();
    } catch (failure) {
      if (isNewest()) set({ error: errorMessage(failure) });
    }
  }

  // Undefined picks the default and leaves `choice` out of the result, so the next call follows
  // the default again. An id without a template keeps its choice but gets no blocks. Missing
  // settings or an unknown account give `NO_SIGNATURE`.
  function resolve(accountId: string, choice: string | null | undefined): MessageSignature {
    const { settings } = get();
    const account = accounts().find(({ id }) => id === accountId);
    if (choice === null || !settings || !account) return NO_SIGNATURE;
    const templateId = choice ?? defaultSignatureTemplateId(settings, groups(), accountId);
    const template = settings.templates.find(({ id }) => id === templateId);
    return {
      ...(choice !== undefined && { choice }),
      blocks: template
        ? renderSignatureTemplate(template, account, signatureFields(settings, accountId))
        : [],
    };
  }

  /** Adds the account's default signature if the letter has none yet. */
  function addDefault(): void {
    const { accountId, mailSignature } = session.get().draft;
    const { settings } = get();
    // A signature with a null choice or no blocks is still an object, so a letter that wants none
    // is left alone.
    if (!settings || mailSignature || !defaultSignatureTemplateId(settings, groups(), accountId)) return;
    // `complete` and not `edit`, so that the default doesn't count as a change by the user.
    session.complete({ mailSignature: resolve(accountId, undefined) });
  }

  const hasTemplate = (id: string, { settings } = get()) =>
    settings?.templates.some((template) => template.id === id) ?? false;

  return {
    get,
    subscribe,
    loadSettings,
    addDefault,

    /** True while the letter can't be sent, because its signature is not known until the settings are loaded. */
    isPending(): boolean {
      // A null choice needs no templates, so such a letter is not held up by settings that are
      // loading or failed.
      return !get().settings && session.get().draft.mailSignature?.choice !== null;
    },

    choose(choice: string | null | undefined): void {
      session.edit({ mailSignature: resolve(session.get().draft.accountId, choice) });
    },

    /**
     * Takes over the settings that the editor saved. If the draft's template comes from another computer and is
     * unknown here, its signature stays.
     */
    settingsSaved(settings: RevisedSignatureSettings): void {
      // Must be read before `set`: the old settings tell a template that was just deleted from one
      // that was never known here.
      const before = get();
      // A load still under way would otherwise replace the saved settings with older ones.
      requests.outdate();
      set({ settings, error: '' });
      const { accountId, mailSignature } = session.get().draft;
      const choice = mailSignature?.choice;
      const isDeleted = typeof choice === 'string' && !hasTemplate(choice);
      if (isDeleted && !hasTemplate(choice, before)) return;
      // A deleted template gives way to the default. Any other choice is rendered again, since the
      // template's text or the account's fields may have changed.
      session.edit({ mailSignature: resolve(accountId, isDeleted ? undefined : choice) });
    },

    changeAccount(accountId: string): void {
      const { draft } = session.get();
      if (accountId === draft.accountId || !accounts().some(({ id }) => id === accountId)) return;
      const choice = draft.mailSignature?.choice;
      // A template unknown here can't be rendered for the new sender, so the letter goes over to
      // that account's default.
      const kept = typeof choice === 'string' && !hasTemplate(choice) ? undefined : choice;
      // Without settings just "no signature" can be resolved. Otherwise the signature is left
      // undefined, so that `addDefault` can fill it in after loading.
      const isKnown = get().settings !== undefined || kept === null;
      session.edit({ accountId, mailSignature: isKnown ? resolve(accountId, kept) : undefined });
    },
  };
}
