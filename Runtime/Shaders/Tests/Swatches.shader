// A strip for each value that a material gives its shaders, from the left.
#pragma shader Swatches
#pragma property _Color color 0.2 0.4 0.6 1
#pragma property _Wind vector 0.1 0.2 0.3 0.4
#pragma property _Glow float 0.3
#pragma property _Count int 2
#pragma property _MainTex texture white
#pragma property _Cover texture black
#pragma property _Channels float 15
#pragma tag RENDERTYPE Opaque
#pragma alternative QUEUE AlphaTest
#pragma include Swatches.glsl
