/** Whether pictures from the network are loaded in an account's messages. */
export type ExternalImagePreferences = {
  mode: 'block' | 'trusted' | 'allow';
  senders: string[];
  domains: string[];
};
