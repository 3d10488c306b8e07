import { accountIdOf } from '../tokens.ts';
import { daysFromNow, hoursFromNow, newStamp, stableId } from './ids.ts';
import { createImBindings } from './im-bindings.ts';
import { createNotices } from './notices.ts';
import type { Workspace } from './workspace.ts';

const MONTHLY_CREDITS = 2000;

/** A new account as the service knows it: everything is set up, a plan is paid and hardly used. Tests change it at will. */
export function createAccount(email: string, workspace: Workspace) {
  const id = accountIdOf(email);
  return {
    id,
    /** The secret with which the agents use the service's own models. */
    apiKey: `stand-in-${newStamp()}`,
    profile: { displayName: email.split('@')[0] ?? email, email, avatarUrl: '' },
    permissions: { globalLevel: 'prepare_card', grants: [] as { channelId: string; level: string }[] },
    workspace,
    devices: [] as Device[],
    /** By their machine ids. */
    revokedMachines: new Set<string>(),
    notices: createNotices(),
    connectors: { bindingRevision: 1, enabledIds: [] as string[] },
    credits: createCredits(),
    subscription: {
      id: stableId('subscription', email),
      userId: id,
      planType: 'pro-monthly',
      status: 'active',
      track: 'track_b',
      amount: 20,
      currency: 'USD',
      computeQuotaUsd: 20,
      currentPeriodStart: daysFromNow(-5),
      currentPeriodEnd: daysFromNow(25),
      nextBillingDate: daysFromNow(25),
      graceDeadlineAt: null,
      cancelledAt: null,
      hasActivePaidSubscription: true,
      hasPaymentHistory: true,
      hasVarluneEntitlement: true,
      activeTokenMode: 'varlune',
      credentialStatus: 'active',
      overagePolicy: 'cap',
      refundRequestId: null as string | null,
    },
    paymentRecords: [] as PaymentRecord[],
    checkouts: new Map<string, 'open' | 'succeeded' | 'failed'>(),
    upgradeOrders: [] as { idempotencyKey: string; order: UpgradeOrder }[],
    redemptions: [] as Redemption[],
    imBindings: createImBindings(),
    refunds: [] as RefundRequest[],
    refundOperations: [] as {
      operationId: string;
      status: string;
      retryAfterSeconds: number;
      refund?: RefundRequest;
    }[],
  };
}

export type Account = ReturnType<typeof createAccount>;

export interface Device {
  id: string;
  machineId: string;
  deviceName: string;
  os: string;
  status: 'online' | 'offline';
  lastSeenAt: string;
  /** When its daemon came for the first time. */
  linkedAt: string | null;
  /** Runs agents of the workspace. */
  isAssociated: boolean;
}

export interface PaymentRecord {
  id: string;
  subscriptionId: string;
  type: 'charge' | 'refund';
  status: 'success' | 'failed' | 'refunded';
  amountUsd: number;
  currency: string;
  creationTime: string;
  billingPeriodStart: string;
  billingPeriodEnd: string;
  reason: string | null;
}

export interface Redemption {
  redemptionId: string;
  status: 'processing' | 'succeeded' | 'failed';
  resultCode: string;
  nominalGrant: number;
  code: string;
}

export interface UpgradeOrder {
  id: string;
  status: string;
  stateVersion: number;
  targetPlan: { id: string; skuCode: string; code: string; name: string };
  sourcePlan: { name: string };
  paidQuota: { totalUnits: number; usedUnits: number; remainingUnits: number };
  money: { grossAmount: number; currency: string; creditAmount: number; amountDue: number };
  paymentAction: { type: 'hosted_payment_action'; url: string; expiresAt: string } | null;
}

export interface RefundRequest {
  id: string;
  status: 'pending' | 'rejecting' | 'rejected' | 'processing' | 'refunded' | 'failed' | 'withdrawn';
  stateVersion: number;
  rejectionReason: string | null;
  concurrencyStamp: string;
  submittedAt: string;
  refundAmount: number;
  currency: string;
  totalCredits: number;
  remainingCredits: number;
}

interface UsageWindow {
  scope: string;
  enabled: boolean;
  usedPercent: number | null;
  remaining: number | null;
  reached: boolean;
  reachedSource: 'gateway' | 'marker' | null;
  resetAt: string | null;
}

const usageWindow = (scope: string, total: number, used: number, resetAt: string): UsageWindow => ({
  scope,
  enabled: true,
  usedPercent: (used / total) * 100,
  remaining: total - used,
  reached: false,
  reachedSource: null,
  resetAt,
});

function createCredits() {
  const used = 240;
  const remaining = MONTHLY_CREDITS - used;
  return {
    /** What everybody gets who asks. */
    summary: {
      pending: false,
      totalQuota: MONTHLY_CREDITS,
      usedQuota: used,
      remainingQuota: remaining,
      usagePercent: (used / MONTHLY_CREDITS) * 100,
      subscriptionTotalQuota: MONTHLY_CREDITS,
      subscriptionUsedQuota: used,
      promoTotalQuota: 0,
      promoRemainingQuota: 0,
      promoCreditsActive: false,
      promoCreditsExpiresAt: null as string | null,
      hasRealPaymentHistory: true,
      hasActivePaidSubscription: true,
      subscriptionStatus: 'active',
      subscriptionExpiresAt: daysFromNow(25),
      currentPeriodEnd: daysFromNow(25),
      upgradeAvailable: true,
      fiveHourWindow: usageWindow('five_hour', 200, 24, hoursFromNow(3)),
      weeklyWindow: null,
    },
    /** What only the pages get. */
    forPages: {
      accountCreditBalance: 0,
      planDisplayName: 'Pro',
      monthlyWindow: usageWindow('monthly', MONTHLY_CREDITS, used, daysFromNow(25)),
    },
  };
}
