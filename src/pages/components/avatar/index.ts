export { default as Avatar } from './Avatar.vue';
export { avatarPresets, defaultUserAvatarIcon, type AvatarPreset } from './presets.ts';
