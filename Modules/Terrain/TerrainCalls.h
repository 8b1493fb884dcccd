#pragma once

/// Binds the calls of the whole module.
void BindTerrainCalls();
void BindTreeCalls();
void BindTerrainDataCalls();
