/**
 * What belongs to an account: other computers, requests between them, pushes and agents' sign-ins. Without one
 * there is nothing to read or to keep tidy, and what would need another computer is refused.
 */

const refuse = (sentence: string) => (): never => {
  throw new Error(sentence);
};

const nothing = (): void => {};
const none = (): never[] => [];
const noOne = (): null => null;

const needsCloud = refuse("Sign in to Tavrenly Cloud to use Tavrenly on more than one computer.");
const needsNotifications = refuse("Notifications on your phone and in the browser come with Tavrenly Cloud.");

export const listDevices = none;
export const getDevice = noOne;
export const registerDevice = needsCloud;
export const claimDevice = needsCloud;
export const revokeDevice = needsCloud;
export const renameDevice = nothing;
export const setDefaultDevice = needsCloud;
export const saveDeviceTools = nothing;
export const updateDeviceRow = nothing;

export const listLaunchRequests = none;
export const createLaunchRequest = needsCloud;
export const settleLaunchRequest = nothing;
export const listFolderRequests = none;
export const createFolderRequest = refuse("Sign in to Tavrenly Cloud to use your other computers.");
export const settleFolderRequest = nothing;

export const pushKeys = noOne;
export const savePushKeys = needsNotifications;
export const listPushSubscriptions = none;
export const addPushSubscription = needsNotifications;
export const removePushSubscription = nothing;

export const listConnectedAgents = none;
export const disconnectAgent = refuse("Agents sign in to Tavrenly Cloud's MCP server with an account.");
