#include "src/ui/resize.h"

namespace tarv::ui {

namespace {

using Channels __attribute__((vector_size(16))) = float;

// What each new pixel takes of the old ones along one side.
struct Weights {
  struct Span {
    int first = 0, count = 0;
    std::size_t at = 0;  // of its first weight
  };
  std::vector<Span> spans;
  std::vector<float> values;
};

float catmull_rom(float x) {
  x = std::abs(x);
  if (x < 1) return (1.5F * x - 2.5F) * x * x + 1;
  if (x < 2) return ((-0.5F * x + 2.5F) * x - 4) * x + 2;
  return 0;
}

Weights weights_for(int from, int to, Filter filter) {
  Weights out;
  const double step = static_cast<double>(from) / to;
  const double wide = std::max(1.0, step);  // a smaller picture takes in more of the old one
  for (int i = 0; i < to; i++) {
    const double start = i * step, end = start + step, center = start + step / 2;
    const double reach = filter == Filter::box ? step / 2 : 2 * wide;
    const int first = std::clamp(static_cast<int>(std::floor(center - reach)), 0, from - 1),
              last = std::clamp(static_cast<int>(std::ceil(center + reach)), first + 1, from);
    const std::size_t at = out.values.size();
    float sum = 0;
    for (int j = first; j < last; j++) {
      const double weight = filter == Filter::box
                                ? std::max(0.0, std::min(end, j + 1.0) - std::max<double>(start, j))
                                : catmull_rom(static_cast<float>((j + 0.5 - center) / wide));
      out.values.push_back(static_cast<float>(weight));
      sum += out.values.back();
    }
    for (std::size_t j = at; j < out.values.size(); j++) out.values[j] /= sum;
    out.spans.push_back({first, last - first, at});
  }
  return out;
}

// Also compiled for processors that do eight numbers at once.
__attribute__((target_clones("avx2", "default"))) void add_row(float* to, const std::uint8_t* row, int count,
                                                               float weight) {
  for (int i = 0; i < count; i++) to[i] += weight * static_cast<float>(row[i]);
}

std::uint32_t packed(const Channels& sum) {
  const float alpha = std::clamp(sum[3], 0.0F, 255.0F);
  const auto byte = [&](float value) {
    return static_cast<std::uint32_t>(std::clamp(value, 0.0F, alpha) + 0.5F);
  };
  return byte(alpha) << 24 | byte(sum[2]) << 16 | byte(sum[1]) << 8 | byte(sum[0]);
}

}  // namespace

RenderImage resized(PixelView image, int width, int height, Filter filter) {
  RenderImage out{width, height, {}};
  if (width == image.width && height == image.height) {
    out.pixels.assign(image.data, image.data + static_cast<std::ptrdiff_t>(width) * height);
    return out;
  }
  out.pixels.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
  const Weights across = weights_for(image.width, width, filter),
                down = weights_for(image.height, height, filter);
  std::vector<Channels> row(static_cast<std::size_t>(image.width));
  std::uint32_t* to = out.pixels.data();
  for (const Weights::Span& rows : down.spans) {
    std::ranges::fill(row, Channels{});
    for (int i = 0; i < rows.count; i++) {
      const std::uint32_t* source = image.data + static_cast<std::ptrdiff_t>(rows.first + i) * image.width;
      add_row(reinterpret_cast<float*>(row.data()), reinterpret_cast<const std::uint8_t*>(source),
              image.width * 4, down.values[rows.at + static_cast<std::size_t>(i)]);
    }
    for (const Weights::Span& span : across.spans) {
      Channels sum{};
      const float* weight = across.values.data() + span.at;
      const Channels* source = row.data() + span.first;
      for (int i = 0; i < span.count; i++) sum += source[i] * weight[i];
      *to++ = packed(sum);
    }
  }
  return out;
}

PixelSize fitted(PixelSize image, Size box, Fit fit) {
  const auto whole = [](float px) { return std::max(1, static_cast<int>(std::lround(px))); };
  if (fit == Fit::fill) return {whole(box.width), whole(box.height)};
  const float width = static_cast<float>(image.width), height = static_cast<float>(image.height);
  const float across = box.width / width, down = box.height / height;
  const float zoom = fit == Fit::cover ? std::max(across, down) : std::min(across, down);
  return {whole(width * zoom), whole(height * zoom)};
}

}  // namespace tarv::ui
