import { hash } from 'node:crypto';
import {
  type MessageSignature,
  normalizeMessageSignature,
  type SignatureBlock,
} from '../../../shared/compose/signature.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Base64 of the pictures in draft signatures, by their hash. */
    draftSignatureImages?: Record<string, string>;
  }
}

type ImageBlock = Extract<SignatureBlock, { type: 'image' }>;
type StoredBlock = Exclude<SignatureBlock, ImageBlock> | (Omit<ImageBlock, 'content'> & { imageKey: string });

/** A draft's signature in the profile. Its images stand aside under their key, once for all drafts. */
export type StoredSignature = Omit<MessageSignature, 'blocks'> & { blocks: StoredBlock[] };

/** Puts the images into the profile and answers what the draft keeps. */
export function storeDraftSignature(
  profile: ProfileDocument,
  value: unknown,
): { mailSignature?: StoredSignature } {
  const signature = normalizeMessageSignature(value);
  if (!signature) return {};
  const blocks = signature.blocks.map((block): StoredBlock => {
    if (block.type !== 'image') return block;
    const { content, ...rest } = block;
    const imageKey = hash('sha256', content);
    profile.draftSignatureImages = { ...profile.draftSignatureImages, [imageKey]: content };
    return { ...rest, imageKey };
  });
  return { mailSignature: { ...signature, blocks } };
}

export function readDraftSignature(
  { draftSignatureImages }: ProfileDocument,
  stored: StoredSignature | undefined,
): { mailSignature?: MessageSignature } {
  if (!stored) return {};
  const blocks = stored.blocks.map((block): SignatureBlock => {
    if (block.type !== 'image') return block;
    const { imageKey, ...rest } = block;
    return { ...rest, content: draftSignatureImages?.[imageKey] ?? '' };
  });
  return { mailSignature: { ...stored, blocks } };
}

/** Drops the images that no draft uses any more. */
export function pruneDraftSignatureImages(profile: ProfileDocument): void {
  if (!profile.draftSignatureImages) return;
  const drafts = [...(profile.drafts ?? []), ...(profile.draftRecovery ?? [])];
  const used = new Set(
    drafts.flatMap(({ mailSignature }) =>
      (mailSignature?.blocks ?? []).flatMap((block) => (block.type === 'image' ? block.imageKey : [])),
    ),
  );
  profile.draftSignatureImages = Object.fromEntries(
    Object.entries(profile.draftSignatureImages).filter(([key]) => used.has(key)),
  );
}
