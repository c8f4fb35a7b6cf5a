import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type {
  EnterpriseDepartment,
  EnterpriseLocation,
  EnterpriseRecord,
  UsageStatistics,
} from "../cloud/enterprise.ts";
import type { RootState } from "./root-reducer.ts";
import { isAccessGrantedToUserSelector, isTeamSelector, userFullNameSelector } from "./user.ts";

export const ENTERPRISE_DIALOG = "EnterprisePlanDialog";
/** The dialog's result when the user wants to go on without a department for now. */
export const ENTERPRISE_PUT_OFF = "later";

/** Stands for no place chosen. */
export const EMPTY_LOCATION: EnterpriseLocation = { city: "", region: "", country_code: "", text: "" };

interface EnterprisePlanState {
  enterpriseInfo: { id: number | null; iconUrl: string; name: string; userCountWithMatchedDomains: number };
  departments: EnterpriseDepartment[];
  userLocation: EnterpriseLocation;
  placeSuggestions: EnterpriseLocation[];
  /** The user has asked to join a department, and has not seen the answer yet. */
  isAccessPending: boolean;
}

const enterpriseRequest = <Payload = void, Answer = void>(name: string) =>
  createRequest<Payload, Answer>(`enterprisePlan/${name}`);

/** Takes a country code. */
export const getEnterpriseInfo = enterpriseRequest<string, EnterpriseRecord>("GET_ENTERPRISE_INFO");
export const getPlaceSuggestions = enterpriseRequest<string, { suggestions?: EnterpriseLocation[] }>(
  "GET_PLACE_SUGGESTIONS",
);
/** Takes a place's text, and gives the source of an image. */
export const getMap = enterpriseRequest<string, string>("GET_MAP");
export const createDepartment = enterpriseRequest<
  { name: string; location: EnterpriseLocation },
  EnterpriseDepartment
>("CREATE_DEPARTMENT");
export const joinDepartment = enterpriseRequest<{ department: number }>("JOIN_DEPARTMENT");
export const getEnterpriseUsageStatistics = enterpriseRequest<void, UsageStatistics>("GET_USAGE_STATISTICS");
export const sendEnterpriseUsageReport = enterpriseRequest("SEND_USAGE_REPORT");
export const clearPlaceSuggestions = createAction("enterprisePlan/CLEAR_PLACE_SUGGESTIONS");
export const setPendingAccessFlag = createAction<boolean>("enterprisePlan/SET_PENDING_ACCESS_FLAG");

const initialState: EnterprisePlanState = {
  enterpriseInfo: { id: null, iconUrl: "", name: "", userCountWithMatchedDomains: 0 },
  departments: [],
  userLocation: EMPTY_LOCATION,
  placeSuggestions: [],
  isAccessPending: false,
};

export const enterprisePlan = createReducer(initialState, (builder) =>
  builder
    .addCase(getEnterpriseInfo.success, (state, { payload }) => {
      const { id, name, icon_url, user_count_with_matched_domains } = payload;
      state.enterpriseInfo = {
        id,
        name,
        iconUrl: icon_url,
        userCountWithMatchedDomains: user_count_with_matched_domains,
      };
      state.departments = payload.departments;
      state.userLocation = payload.user_location;
      state.placeSuggestions = [];
    })
    .addCase(getPlaceSuggestions.success, (state, { payload }) => {
      state.placeSuggestions = payload.suggestions ?? [];
    })
    .addCase(clearPlaceSuggestions, (state) => {
      state.placeSuggestions = [];
    })
    .addCase(setPendingAccessFlag, (state, { payload }) => {
      state.isAccessPending = payload;
    })
    .addCase(logout.success, () => initialState),
);

export const enterpriseNameSelector = (state: RootState) => state.enterprisePlan.enterpriseInfo.name;
export const enterpriseIconSelector = (state: RootState) => state.enterprisePlan.enterpriseInfo.iconUrl;
/** The user's colleagues who have an account: the service counts the user too. */
export const enterprisePeopleCountSelector = (state: RootState) =>
  Math.max(0, state.enterprisePlan.enterpriseInfo.userCountWithMatchedDomains - 1);
export const enterpriseDepartmentsSelector = (state: RootState) => state.enterprisePlan.departments;
export const enterpriseUserLocationSelector = (state: RootState) => state.enterprisePlan.userLocation;
export const enterprisePlaceSuggestionsSelector = (state: RootState) => state.enterprisePlan.placeSuggestions;
export const isEnterpriseAccessPendingSelector = (state: RootState) => state.enterprisePlan.isAccessPending;

/**
 * The flow covers the window, so it may not keep anybody from their own records: neither those who had some before
 * their organization came, nor those who wait for a manager's answer.
 */
export const canPutOffEnterpriseSelector = (state: RootState): boolean => {
  const { hosts, groups, identities, sshKeys, snippets } = state.entities;
  const hasRecords = [hosts, groups, identities, sshKeys, snippets].some(({ length }) => length > 0);
  return !isAccessGrantedToUserSelector(state) && (hasRecords || isTeamSelector(state));
};

/** The step at which the flow begins. */
export function enterpriseStepSelector(state: RootState) {
  if (isEnterpriseAccessPendingSelector(state) || isTeamSelector(state)) return "pendingAccess";
  return userFullNameSelector(state) ? "confirmLocation" : "enterpriseIntro";
}
