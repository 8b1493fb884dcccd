#pragma once

#include "Runtime/Core/String.h"

/// The ID by which the servers know the player of this installation: 32 digits that are made once and kept in the
/// preferences. Any thread.
core::string GetCloudUserId();

/// The ID under which an earlier version of the statistics knew the player, from the file that it left. Empty when
/// there is none.
core::string ReadLegacyAnalyticsUserId();

constexpr char kCloudUserIdKey[] = "quarn.cloud_userid";
