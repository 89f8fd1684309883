/*
 * Moves the pictures of draft signatures out of the drafts into one table in the profile, keyed by
 * the SHA-256 of their content, and puts them back on reading. Writing changes the given profile
 * in place and builds the table anew from the drafts and the recovery copies, so a picture that
 * none of them uses drops out.
 */
import { hash } from 'node:crypto';
import type { MessageSignature, SignatureBlock } from '../../../shared/compose/signature.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The pictures of draft signatures in base64, by their hash. */
    draftSignatureImages?: Record<string, string>;
  }
}

type ImageBlock = Extract<SignatureBlock, { type: 'image' }>;
/** Stored drafts have `imageKey` instead of the content. */
type StoredImage = Omit<ImageBlock, 'content'> & { content?: string; imageKey?: string };
type StoredBlock = Exclude<SignatureBlock, ImageBlock> | StoredImage;

/** The signature of a draft as stored in the profile. */
export type StoredSignature = Omit<MessageSignature, 'blocks'> & { blocks: StoredBlock[] };

export function readDraftSignature(
  { draftSignatureImages: images = {} }: ProfileDocument,
  stored: StoredSignature | undefined,
): { mailSignature?: MessageSignature } {
  if (!stored) return {};
  const blocks = stored.blocks.map((block): SignatureBlock => {
    if (block.type !== 'image') return block;
    // Defaults run from left to right: content still in the block wins, then the table, and a key
    // without an entry gives an empty picture.
    const { imageKey = '', content = images[imageKey] ?? '', ...rest } = block;
    return { ...rest, content };
  });
  return { mailSignature: { ...stored, blocks } };
}

/** Stores each image once, as long as a draft uses it. */
export function keepSignatureImages(profile: ProfileDocument): void {
  const { drafts = [], draftRecovery = [], draftSignatureImages: former = {} } = profile;
  const images = new Map<string, string>();
  const setAside = (block: StoredBlock): StoredBlock => {
    if (block.type !== 'image') return block;
    const { content = '', imageKey = hash('sha256', content), ...rest } = block;
    // A block stored earlier has only its key, so its content must come from the former table.
    // Using `content` alone would replace the picture with an empty string.
    images.set(imageKey, former[imageKey] ?? content);
    return { ...rest, imageKey };
  };
  for (const draft of [...drafts, ...draftRecovery]) {
    const { mailSignature } = draft;
    if (mailSignature) draft.mailSignature = { ...mailSignature, blocks: mailSignature.blocks.map(setAside) };
  }
  if (images.size > 0) profile.draftSignatureImages = Object.fromEntries(images);
  else delete profile.draftSignatureImages;
}
