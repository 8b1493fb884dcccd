#pragma once

#include "Modules/ClusterInput/ClusterInputRemoteTable.h"

/// Null in games that no cluster plays.
ClusterInputRemoteTable* GetClusterInputRemoteTable();

/// Binds the calls of scripts.
void BindClusterInput();
