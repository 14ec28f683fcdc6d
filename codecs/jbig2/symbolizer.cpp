/*
 * Turns a page's components into dictionary symbols and a list of the places where they are drawn.
 * Classify cuts the components into groups of equal height and walks each class as a tree, coding
 * a member by its parent's symbol or by one refined from it. Match instead compares each component
 * with earlier ones of its size. Both number the exports last, once the use counts kept by
 * Add_Instance are settled. Components must arrive by ascending height, for Match also by width,
 * and must outlive the instances, which point to them.
 */
#include "codecs/jbig2/symbolizer.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "codecs/jbig2/aggregation.h"

namespace jbig2 {

std::int32_t JB2_Symbolizer::Classify(std::span<JB2_Component> components) {
    if (components.empty()) return m_dictionary.Number_Exports();
    if (const std::int32_t code = Encode_Groups(components); code != 0) return code;
    Sort_Instances();
    if (!m_options.lossless) {
        const std::int32_t code = JB2_Aggregate_Instances(m_dictionary, m_instances);
        if (code != 0) return m_host.message.Fail(code, "Failure aggregating symbols for text region!");
    }
    return m_dictionary.Number_Exports();
}

// Relies on ascending height: when the component at index 2 * limit is 1 high, so are those before
// it. With a limit of 100, 201 components of height 1 make the page noisy, or 301 of height up to
// 3. Past the end the height reads as UINT32_MAX, which fails both tests.
bool JB2_Symbolizer::Is_Noisy(std::span<const JB2_Component> components) const {
    const auto heightAt = [components](std::uint64_t i) {
        return i < components.size() ? components[i].height : UINT32_MAX;
    };
    const std::uint64_t limit = m_options.noiseLimit;
    return components.size() >= 32768 ||
           (limit > 0 && (heightAt(2 * limit) == 1 || heightAt(3 * limit) <= 3));
}

// Classes are coded one group late, since those of the next group may take over their symbols.
std::int32_t JB2_Symbolizer::Encode_Groups(std::span<JB2_Component> components) {
    const std::size_t largestGroup = m_options.lossless ? 2000 : 1500;
    m_noisy = Is_Noisy(components);
    JB2_Ptr<JB2_Component_Group> previous;
    bool continued = false; // the group before took only some components of this height
    while (!components.empty()) {
        const std::uint32_t height = components.front().height;
        const auto end =
            std::find_if(components.begin(), components.end(),
                         [height](const JB2_Component& other) { return other.height != height; });
        std::size_t count = static_cast<std::size_t>(end - components.begin());
        // With a limit of 100, 25 components of height 8 are dropped but 24 are kept. The rest of
        // a height that was cut is exempt, since its count no longer covers the whole height.
        if (m_noisy && !continued && (height < 4 || (height < 9 && count >= m_options.noiseLimit / 4))) {
            m_needsResidue = true;
            components = components.subspan(count);
            continue;
        }
        // In lossy mode 3200 components of one height become groups of 1500, 1500 and 200.
        continued = count > largestGroup;
        count = std::min(count, largestGroup);
        auto group = JB2_New<JB2_Component_Group>(m_host.memory, m_host.memory, components.first(count),
                                                  m_options.lossless, m_options.quality);
        components = components.subspan(count);
        if (previous) {
            // Matching precedes the coding of the previous group, because Encode_Class goes by the
            // adoptions of its classes. That coding in turn precedes the new group's, which reads
            // prototype->symbol.
            if (!m_options.lossless && height > 18) group->Match_Previous(*previous);
            if (const std::int32_t code = Encode_Group(*previous); code != 0) return code;
        }
        previous = std::move(group);
    }
    return previous ? Encode_Group(*previous) : JB2_SUCCESS;
}

std::int32_t JB2_Symbolizer::Encode_Group(JB2_Component_Group& group) {
    for (const JB2_Component_Class& members : group.Classes())
        if (const std::int32_t code = Encode_Class(members); code != 0) return code;
    return JB2_SUCCESS;
}

// Parents must precede their children in the tree, as each child reads its parent's symbol and
// shift.
std::int32_t JB2_Symbolizer::Encode_Class(const JB2_Component_Class& group) {
    const bool lossless = m_options.lossless;
    const JB2_Component_Class::Entry& first = group.tree.front();
    JB2_Component& root = *first.component;
    JB2_Component* prototype = group.prototype;
    JB2_Symbol* symbol = nullptr;
    if (prototype != nullptr) {
        symbol = prototype->symbol;
        // The prototype may itself lie above the symbol that it took over.
        if (symbol != nullptr) root.verticalShift = prototype->verticalShift + group.shift;
    } else if (group.tree.size() == 1) {
        // One class of the next group will bring the symbol.
        if (group.adoptions == 1) return JB2_SUCCESS;
        // A lone component with two or more adoptions falls through and gets its symbol now, for
        // its adopters to share.
        if (group.adoptions == 0 && (lossless || m_noisy)) {
            m_needsResidue = true;
            return JB2_SUCCESS;
        }
    }

    std::int32_t code = Add_Class_Member(root, symbol, Coding::Copy);
    if (code != 0) return code;
    if (prototype != nullptr && symbol == nullptr) {
        // The root brought the symbol, so the offset changes sides: with a shift of 2, the
        // prototype is drawn 2 rows higher instead of the root 2 rows lower.
        prototype->verticalShift = -group.shift;
        code = Add_Class_Member(*prototype, root.symbol, Coding::Copy);
        if (code != 0) return code;
    }
    for (const JB2_Component_Class::Entry& entry : std::span(group.tree).subspan(1)) {
        // Without loss, only a leaf may be Refined: its symbol still shows the parent's pixels, so
        // nothing could be coded exactly from it. A member with children gets a Derived symbol
        // instead.
        const bool exact = !lossless || entry.score == 0;
        const bool leaf = entry.degree == 1;
        entry.component->verticalShift = entry.parent->verticalShift;
        code = Add_Class_Member(*entry.component, entry.parent->symbol,
                                exact  ? Coding::Copy
                                : leaf ? Coding::Refined
                                       : Coding::Derived);
        if (code != 0) return code;
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_Symbolizer::Add_Class_Member(JB2_Component& component, JB2_Symbol* symbol, Coding coding) {
    const std::uint32_t speck = m_options.quality < 3 ? 2 : m_options.quality < 5 ? 1 : 0;
    // Specks get neither symbol nor instance, and don't set m_needsResidue. A child of such a
    // member finds no parent symbol and gets a plain one of its own.
    if (!m_options.lossless && component.count <= speck) return JB2_SUCCESS;

    std::int32_t code = JB2_SUCCESS;
    if (symbol == nullptr)
        code = m_dictionary.Add_Symbol(component.View(), component.symbol);
    else if (coding == Coding::Derived)
        code = m_dictionary.Add_Refined_Symbol(component.View(), *symbol, 0, component.symbol);
    else
        component.symbol = symbol;
    if (code != 0) return code;
    Add_Instance(component, symbol != nullptr && coding == Coding::Refined);
    return JB2_SUCCESS;
}

std::int32_t JB2_Symbolizer::Match(std::span<JB2_Component> components) {
    JB2_Component_Match match(m_host.memory);
    for (JB2_Component& component : components) {
        const std::int32_t code = Match_Component(match, component);
        if (code != 0) return m_host.message.Fail(code, "Failure matching symbols for text region!");
    }
    // A symbol that is drawn once costs more than its pixels in place.
    const auto single = [](const JB2_Symbol_Instance& instance) { return instance.symbol->useCount < 2; };
    // Zeroing the counts must come before the erasure, which loses the way to these symbols. Prune
    // then drops them, or Number_Exports would fail with -500.
    for (const JB2_Symbol_Instance& instance : m_instances)
        if (single(instance)) instance.symbol->useCount = 0;
    if (std::erase_if(m_instances, single) > 0) m_needsResidue = true;
    Sort_Instances();
    m_dictionary.Prune();
    return m_dictionary.Number_Exports();
}

std::int32_t JB2_Symbolizer::Match_Component(JB2_Component_Match& match, JB2_Component& component) {
    const std::uint64_t area = std::uint64_t{component.width} * component.height;
    // For a count of 200 in a 20 by 20 box, unlike is 40 and alike is 28. A difference of 40 makes
    // a new symbol, 30 is coded with refinement, and 20 can pass as a plain copy in lossy mode.
    const std::uint64_t unlike = std::max<std::uint64_t>(std::uint64_t{component.count} * 20 / 100, 2);
    const std::uint64_t alike = std::max<std::uint64_t>((7 * area + 50) / 100, 2);

    match.Reset(component);
    std::uint32_t best = static_cast<std::uint32_t>(unlike);
    const JB2_Component* model = nullptr;
    for (std::size_t i = m_models.size(); i-- > 0;) {
        const JB2_Component& other = *m_models[i];
        // Symbols come in the order of the components: by height, then width.
        if (other.height < component.height || other.width < component.width) break;
        const std::uint32_t differing = match.Same_Width(other, best);
        if (differing > best) continue;
        best = differing;
        model = &other;
    }

    // Below the starting limit, best can only have come from a model, so model isn't null after
    // this branch.
    if (best == unlike) {
        const std::int32_t code = m_dictionary.Add_Symbol(component.View(), component.symbol);
        if (code != 0) return code;
        m_models.push_back(&component);
        Add_Instance(component, false);
        return JB2_SUCCESS;
    }
    const bool good =
        best < alike && component.White_Regions(m_host.memory) == model->White_Regions(m_host.memory);
    component.symbol = model->symbol;
    Add_Instance(component, m_options.lossless || !good);
    m_needsResidue = true;
    return JB2_SUCCESS;
}

void JB2_Symbolizer::Add_Instance(JB2_Component& component, bool refined) {
    m_instances.push_back({.x = component.left,
                           .y = std::int64_t{component.top} + component.verticalShift,
                           .symbol = component.symbol,
                           .component = &component,
                           .refined = refined});
    ++component.symbol->useCount;
}

void JB2_Symbolizer::Sort_Instances() {
    std::sort(m_instances.begin(), m_instances.end(),
              [](const JB2_Symbol_Instance& a, const JB2_Symbol_Instance& b) {
                  // Comparing addresses last keeps components at the same place in input order,
                  // which std::sort alone doesn't promise.
                  return std::tie(a.y, a.x, a.component) < std::tie(b.y, b.x, b.component);
              });
}

} // namespace jbig2
