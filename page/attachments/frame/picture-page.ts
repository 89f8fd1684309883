import { receivePagePort } from '../../kit/process/page-port.ts';
import { connectCalls } from '../../kit/process/port-calls.ts';
import type { PictureFrameCalls } from './picture-calls.ts';

/** Shows one picture in a process of its own, because a malicious one could take over the process that decodes it. */
receivePagePort((port) => void connectCalls<object, PictureFrameCalls>(port, { show }));

async function show({ picture }: { picture: Blob }) {
  const image = document.createElement('img');
  const shown = new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error('The picture is broken'));
  });
  image.src = URL.createObjectURL(picture);
  document.body.append(image);
  await shown;
  const { naturalWidth: width, naturalHeight: height } = image;
  if (width === 0 || height === 0) throw new Error('The picture is empty');
  return { width, height };
}
