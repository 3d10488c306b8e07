export { FeedUpdater } from './feed-updater.ts';
export { BackgroundMaintenanceQueue } from './maintenance-queue.ts';
export { UpdateManager } from './update-manager.ts';
