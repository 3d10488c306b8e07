/** How anything within a conversation asks the page to show a file. */
import { inject, provide, type InjectionKey } from 'vue';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import type { PathLocationRequest } from '#pages/components/message/markdown/index.ts';
import type { WorkbenchGroup } from '#pages/local-cli-chat/index.ts';

export type { PathLocationRequest };

export interface ResourceLocationRequest {
  readonly resource: ResourceDescriptor;
  /** Where the focus returns to. */
  readonly trigger: HTMLElement;
}

export interface ResourcePreviewRequest extends ResourceLocationRequest {
  readonly sourceGroup: WorkbenchGroup;
}

export interface ResourceRequests {
  preview(request: ResourcePreviewRequest): void;
  locate(request: ResourceLocationRequest | PathLocationRequest): void;
}

const key: InjectionKey<ResourceRequests> = Symbol('resource requests');

export const provideResourceRequests = (requests: ResourceRequests): void => provide(key, requests);

/** A conversation that nobody can act on, such as the one in a shared picture, has nobody to ask. */
export const useResourceRequests = (): ResourceRequests => inject(key, { preview() {}, locate() {} });
