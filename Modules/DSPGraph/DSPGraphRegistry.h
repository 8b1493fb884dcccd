#pragma once

#include "Modules/DSPGraph/DSPGraph.h"

// These know all graphs of the process by their handles.

/// Creates a graph. This and the next function are for the main thread only.
DSPHandle CreateDSPGraph(const DSPGraph::Settings& settings);

/// Disposes of a graph. The handle must be valid. Waits until no hook is being called: see AudioOutputHookManager.
void DisposeDSPGraph(const DSPHandle& graph);

/// Returns the graph, or null if there is none. Any thread may call it.
DSPGraph* ResolveGraph(const DSPHandle& graph);

/// Empties all graphs. Call it while the scripts that made them are still there.
void DisposeNodesOfAllDSPGraphs();
