#pragma once

#include "Runtime/Core/String.h"

/// Returns the ID by which the servers know the player of this installation. Its 32 digits are made once and kept in
/// the preferences. Any thread may call it.
core::string GetCloudUserId();

/// Returns the ID under which an earlier version of the statistics knew the player, from the file that it left. Returns
/// an empty string if there is none.
core::string ReadLegacyAnalyticsUserId();

constexpr char kCloudUserIdKey[] = "quarn.cloud_userid";
