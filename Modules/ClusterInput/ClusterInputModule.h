#pragma once

#include "Modules/ClusterInput/ClusterInputRemoteTable.h"

/// Returns null in games that no cluster plays.
ClusterInputRemoteTable* GetClusterInputRemoteTable();

/// Binds the calls of scripts.
void BindClusterInput();
