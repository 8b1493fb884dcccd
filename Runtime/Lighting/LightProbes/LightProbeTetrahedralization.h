#pragma once

struct LightProbeData;

/// Makes the cells between the probes again, from their places alone. With fewer than four, or when all lie in a plane,
/// there are none. Any thread.
void TetrahedralizeProbes(LightProbeData& data);
