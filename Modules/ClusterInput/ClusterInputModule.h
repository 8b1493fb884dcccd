#pragma once

#include "Modules/ClusterInput/ClusterInputRemoteTable.h"

/// Null in games that no cluster plays.
ClusterInputRemoteTable* GetClusterInputRemoteTable();

/// What scripts may call.
void BindClusterInput();
