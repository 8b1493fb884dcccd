#pragma once

#include "Modules/DSPGraph/DSPGraph.h"

// All graphs of the process, by their handles.

/// Main thread only, as is the end.
DSPHandle CreateDSPGraph(const DSPGraph::Settings& settings);

/// The handle must be valid. Waits until no hook is being called: see AudioOutputHookManager.
void DisposeDSPGraph(const DSPHandle& graph);

/// Finds a graph, on any thread. Null when there is none.
DSPGraph* ResolveGraph(const DSPHandle& graph);

/// Empties all graphs while the scripts that made them are there.
void DisposeNodesOfAllDSPGraphs();
