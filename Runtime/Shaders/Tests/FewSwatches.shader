// Lacks some of the values, and begins with others.
#pragma shader FewSwatches
#pragma property _Color color 0.8 0.7 0.1 1
#pragma property _Glow float 0.9
#pragma property _MainTex texture grey
#pragma property _Channels float 15
#pragma tag QUEUE Transparent
#pragma alternative QUEUE AlphaTest
#define FEW
#pragma include Swatches.glsl
