/*
 * Mixes blocks into a SHA-256 state with the x86 SHA instructions, or returns false with the state
 * untouched, so that the caller has to do it otherwise. The state is put into the two registers
 * that the instructions want, takes in block after block, and goes back to its usual order at the
 * end. On other processors the answer is false at once.
 */
#include "native/sha256.h"

#ifdef __x86_64__
#include <cpuid.h>
#include <immintrin.h>
#endif

namespace tarv::native {

#ifdef __x86_64__

namespace {

bool hasInstructions() {
  unsigned a, b, c, d;
  // Bit 29 of EBX in leaf 7 stands for the SHA instructions. The call gives 0 where the processor
  // has no such leaf.
  return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (b >> 29 & 1);
}

__m128i load(const void* from) {
  return _mm_loadu_si128(static_cast<const __m128i*>(from));
}
void store(void* to, __m128i value) {
  _mm_storeu_si128(static_cast<__m128i*>(to), value);
}

// The instructions want the eight words of the state as ABEF and CDGH, from the highest down.
__attribute__((target("sha,sse4.1"))) void mix(std::uint32_t* state, const std::uint8_t* bytes,
                                               std::size_t blocks) {
  // Reverses the bytes within each word, since SHA-256 reads its input as big-endian.
  const __m128i bigEndian = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);
  const __m128i cdab = _mm_shuffle_epi32(load(state), 0xB1);
  const __m128i efgh = _mm_shuffle_epi32(load(state + 4), 0x1B);
  __m128i abef = _mm_alignr_epi8(cdab, efgh, 8);
  __m128i cdgh = _mm_blend_epi16(efgh, cdab, 0xF0);
  for (; blocks > 0; --blocks, bytes += 64) {
    const __m128i abefBefore = abef;
    const __m128i cdghBefore = cdgh;
    __m128i words[4];
    for (int i = 0; i < 4; ++i) words[i] = _mm_shuffle_epi8(load(bytes + 16 * i), bigEndian);
#pragma GCC unroll 16
    // Each pass does four rounds. The four vectors are a ring of the last 16 message words: pass 4
    // replaces words 0 to 3 with words 16 to 19.
    for (int i = 0; i < 16; ++i) {
      __m128i& now = words[i % 4];
      if (i >= 4) {
        const __m128i last = words[(i + 3) % 4];
        now = _mm_sha256msg1_epu32(now, words[(i + 1) % 4]);
        now = _mm_add_epi32(now, _mm_alignr_epi8(last, words[(i + 2) % 4], 4));
        now = _mm_sha256msg2_epu32(now, last);
      }
      const __m128i input = _mm_add_epi32(now, load(&sha256Rounds[4 * static_cast<std::size_t>(i)]));
      cdgh = _mm_sha256rnds2_epu32(cdgh, abef, input);
      // One instruction does two rounds with the lower two words of its input, so the upper two
      // are moved down for the second.
      abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(input, 0x0E));
    }
    abef = _mm_add_epi32(abef, abefBefore);
    cdgh = _mm_add_epi32(cdgh, cdghBefore);
  }
  const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
  const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
  store(state, _mm_blend_epi16(feba, dchg, 0xF0));
  store(state + 4, _mm_alignr_epi8(dchg, feba, 8));
}

}  // namespace

bool mixSha256(std::array<std::uint32_t, 8>& state, const std::uint8_t* bytes, std::size_t blocks) {
  // Asked once, at the first call.
  static const bool able = hasInstructions();
  if (able) mix(state.data(), bytes, blocks);
  return able;
}

#else

bool mixSha256(std::array<std::uint32_t, 8>&, const std::uint8_t*, std::size_t) {
  return false;
}

#endif

}  // namespace tarv::native
