export { default as Avatar } from './Avatar.vue';
export { avatarPresets, defaultUserAvatarIcon, isAvatarFile, type AvatarPreset } from './presets.ts';
