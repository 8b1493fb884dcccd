#pragma once

class LightProbes;

/// Brings together the baked light of all scenes that are loaded: their lightmaps, their light probes and what
/// real-time global illumination knows of them. Each scene brings its own, numbered from 0; the settings of the active
/// scene then have those of all others behind them, and the renderers' numbers move along. When a scene goes, its share
/// goes, too.
///
/// All of that happens by itself, as scenes come and go. Main thread only.
namespace SceneLightingRegistry
{
/// Call it when a script gives the active scene other light probes. From now on there are only these; null means none.
void SetLightProbes(LightProbes* probes);
} // namespace SceneLightingRegistry
