#pragma once

/// Those of the whole module, for scripts.
void BindTerrainCalls();
void BindTreeCalls();
void BindTerrainDataCalls();
